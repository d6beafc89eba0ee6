#include "Daemon/browsing/SDNetworkBrowser.h"

#include <algorithm>

#include "platform/kondu/Holdings.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Program.h"

namespace {

// An open node counts once for each of its domains and workgroups, and at least once.
std::optional<Subscription> takeBrowses(int process, const SFNode& node) {
    constexpr kondu::Holdings::Kind browses{"browses", SDNetworkBrowser::browsesPerProcessMax};
    return Program::current().shared<kondu::Holdings>()->take(
        process, browses, std::max<std::size_t>(node.domains.size() + node.workgroups.size(), 1));
}

}  // namespace

SDNetworkBrowser::SDNetworkBrowser(std::string kind, SFNodeRef rootNode)
    : kind_(std::move(kind)), rootNode_(std::move(rootNode)) {
    if (const auto line = Program::current().find<kondu::LauncherLine>()) transaction_ = line->beginTransaction();
}

int SDNetworkBrowser::openNode(SFNodeRef node, const std::string& protocol, std::uint64_t) {
    if (!node) node = rootNode_;
    if (browserFor(node)) return 0;
    if (!SFNodeIsContainer(*node)) return SDNodeBrowser::failure;

    auto browses = takeBrowses(connection.process, *node);
    if (!browses) {
        // The client's own root may be huge, and asking for it costs the client nothing.
        nodesChanged(node == rootNode_ ? SFNodeCreateRoot({}) : node, protocol, posix::noBuffers);
        return posix::noBuffers;
    }
    OpenNode& open = nodeBrowsers_[node];
    open = {std::move(*browses),
            std::make_unique<SDNodeBrowser>(node, protocol, kind_, connection,
                                            std::bind_front(&SDNetworkBrowser::nodesChanged, this))};
    open.browser->setMode(mode_);
    open.browser->start();
    return 0;
}

int SDNetworkBrowser::closeNode(SFNodeRef node) {
    nodeBrowsers_.erase(node ? node : rootNode_);
    return 0;
}

int SDNetworkBrowser::addNode(SFNodeRef node) {
    SDNodeBrowser* root = browserFor(rootNode_);
    return root ? root->addNode(node) : SDNodeBrowser::failure;
}

int SDNetworkBrowser::removeNode(SFNodeRef node) {
    SDNodeBrowser* root = browserFor(rootNode_);
    return root ? root->removeNode(node) : SDNodeBrowser::failure;
}

void SDNetworkBrowser::setMode(std::int64_t mode) {
    mode_ = mode;
    if (SDNodeBrowser* root = browserFor(rootNode_)) root->setMode(mode);
}

SFNodeList SDNetworkBrowser::childrenForNode(SFNodeRef node) {
    const SDNodeBrowser* browser = browserFor(node ? node : rootNode_);
    return browser ? browser->nodes() : SFNodeList{};
}

SFNodeList SDNetworkBrowser::sidebarChildren() {
    const SDNodeBrowser* root = browserFor(rootNode_);
    return root ? root->sidebarNodes() : SFNodeList{};
}

void SDNetworkBrowser::nodesChanged(const SFNodeRef& parent, const std::string& protocol, int error) {
    if (const auto owner = delegate.lock()) owner->networkBrowser(*this, parent, protocol, error);
}

SDNodeBrowser* SDNetworkBrowser::browserFor(const SFNodeRef& node) {
    const auto open = nodeBrowsers_.find(node);
    return open == nodeBrowsers_.end() ? nullptr : open->second.browser.get();
}
