#include "vuvidir/SFBrowser.h"

#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"
#include "vuvidir/LegacyMessages.h"
#include "vuvidir/Logs.h"

namespace {

Dictionary naming(const SFNode* node) { return node ? Dictionary{{legacy::nodeKey, archive(*node)}} : Dictionary(); }

}  // namespace

SFBrowser::SFBrowser(std::string_view kind, Handler handler, std::shared_ptr<Queue> queue)
    : rootNode(SFNodeCreateRoot(kind)),
      handler_(std::move(handler)),
      channel_(
          legacy::browserObject, std::move(queue), [this](const Dictionary& message) { received(message); },
          [this] { report({.parent = rootNode, .error = kSFStatusNoConnection}); }) {
    send(legacy::create, {{legacy::kindKey, kind}, {legacy::nodeKey, archive(*rootNode)}});
}

void SFBrowser::openNode(const SFNodeRef& node, std::string_view protocol, std::uint64_t flags) {
    Dictionary arguments = naming(node.get());
    arguments.merge({{legacy::protocolKey, protocol}, {legacy::flagsKey, flags}});
    send(legacy::openNode, std::move(arguments));
}

void SFBrowser::closeNode(const SFNodeRef& node) { send(legacy::closeNode, naming(node.get())); }

void SFBrowser::addNode(const SFNode& node) { send(legacy::addNode, naming(&node)); }

void SFBrowser::removeNode(const SFNode& node) { send(legacy::removeNode, naming(&node)); }

void SFBrowser::setMode(SFBrowserMode mode) { send(legacy::setMode, {{legacy::modeKey, std::int64_t{mode}}}); }

void SFBrowser::send(std::string_view function, Dictionary arguments) {
    if (const Error error = channel_.send(function, std::move(arguments)))
        framework_log.error("SFBrowser could not send %{public}@: %@", function, error);
}

void SFBrowser::received(const Dictionary& message) {
    const auto parent = unarchiveNode(message.at(legacy::nodeKey));
    report({.parent = parent ? parent : rootNode,
            .protocol = message.get(legacy::protocolKey, ""),
            .error = message.get(legacy::errorKey, 0),
            .children = unarchiveNodes(message.at(legacy::childrenKey)),
            .sidebar = unarchiveNodes(message.at(legacy::sidebarKey))});
}

void SFBrowser::report(const Change& change) {
    if (const Handler handler = handler_) handler(change);
}
