#include "Daemon/browsing/SDNetworkBrowser.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Program.h"

SDNetworkBrowser::SDNetworkBrowser(std::string kind, SFNodeRef rootNode)
    : kind_(std::move(kind)), rootNode_(std::move(rootNode)) {
    if (const auto line = Program::current().find<kondu::LauncherLine>()) transaction_ = line->beginTransaction();
}

int SDNetworkBrowser::openNode(SFNodeRef node, const std::string& protocol, std::uint64_t) {
    if (!node) node = rootNode_;
    if (browserFor(node)) return 0;
    if (!SFNodeIsContainer(*node)) return SDNodeBrowser::failure;

    const auto changed = [this](const SFNodeRef& parent, const std::string& parentProtocol, int error) {
        if (const auto owner = delegate.lock()) owner->networkBrowser(*this, parent, parentProtocol, error);
    };
    SDNodeBrowser& browser = nodeBrowsers_.try_emplace(node, node, protocol, kind_, connection, changed).first->second;
    browser.setMode(mode_);
    browser.start();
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

SDNodeBrowser* SDNetworkBrowser::browserFor(const SFNodeRef& node) {
    const auto open = nodeBrowsers_.find(node);
    return open == nodeBrowsers_.end() ? nullptr : &open->second;
}
