#include "tools/beam/NearbyDevices.h"

#include "platform/accounts/AccountServerBag.h"
#include "platform/queues/Device.h"
#include "platform/values/Text.h"
#include "tools/beam/Texts.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

constexpr Duration answerLimit = 25s;  // conveyd says within three that nobody is there

// Such as a stranger who sends to us: nobody knows where to reach him.
bool isOnlyInTransfer(const SFNodeRef& node) { return node->hasKind(kSFNodeKindConnected) && node->protocols.empty(); }

}  // namespace

NearbyDevices::NearbyDevices(std::function<void(const SFNodeList&)> changed)
    : changed_(std::move(changed)),
      answerLimit_(SFMainQueue(),
                   [] { Terminal::current()->fail("cannot look for devices: conveyd does not answer"); }),
      browser_(kSFBrowserKindFlicket, [this](const SFBrowser::Change& change) {
          answerLimit_.cancel();
          if (!changed_) return;
          if (change.error) return Terminal::current()->fail("cannot look for devices: " + statusText(change.error));
          SFNodeList devices = change.children;
          std::erase_if(devices, isOnlyInTransfer);
          changed_(devices);
      }) {
    answerLimit_.arm(answerLimit);
    browser_.openNode({}, Device::current().random.uuid().text());
}

bool isStranger(const SFNode& node) {
    return node.hasKind(kSFNodeKindUnknown) && !node.hasKind(kSFNodeKindMe) && AccountServerBag().namesServer();
}

std::string deviceText(const SFNode& node) {
    // What stands on the user's cards is whole, or two who begin alike would look the same.
    const bool hasCard = !node.hasKind(kSFNodeKindUnknown);
    const std::string name = hasCard ? withoutControlCharacters(node.displayName) : cli::shownName(node.displayName);
    std::string more = cli::shownName(node.secondaryName);
    if (node.hasKind(kSFNodeKindMe)) {
        if (more.empty()) more = ownStanding;
    } else if (isStranger(node) || (!hasCard && name.find('(') != name.npos)) {
        more = strangerStanding;  // brackets in a device's own name may hold a mark that is not its due
    }
    return more.empty() ? name : name + " (" + more + ")";
}
