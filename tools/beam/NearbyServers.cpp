/*
 * Passes on what one browser node lists and tracks when the result has settled. That takes both a
 * first list and the end of a three-second wait, in either order. Both events call changed_, so
 * that the owner can ask hasSettled again.
 */
#include "tools/beam/NearbyServers.h"

#include "tools/beam/Texts.h"
#include "tools/cli/Terminal.h"

namespace {
constexpr Duration timeToAnswer = 3s;
}

// `addresses` is declared before changed_ and so is initialized first: it copies the task before
// the move empties it.
NearbyServers::NearbyServers(std::string_view kind, const SFNodeRef& node, Task changed)
    : addresses(changed),
      changed_(std::move(changed)),
      wait_(SFMainQueue(),
            [this] {
                hasWaited_ = true;
                changed_();
            }),
      browser_(kind, [this, resolves = kind == kSFBrowserKindNetwork](const SFBrowser::Change& change) {
          listArrived(change, resolves);
      }) {
    browser_.openNode(node);
    wait_.arm(timeToAnswer);
}

void NearbyServers::listArrived(const SFBrowser::Change& change, bool resolves) {
    if (change.error) return Terminal::current()->fail("cannot look for servers: " + statusText(change.error));
    hasList_ = true;
    children = change.children;
    sidebar = change.sidebar;
    if (resolves) addresses.serversChanged(children);
    changed_();
}
