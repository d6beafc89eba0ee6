#include "Daemon/core/LegacyBrowser.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "platform/values/Archive.h"
#include "vuvidir/LegacyMessages.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Names.h"

std::shared_ptr<LegacyBrowser> LegacyBrowser::make(LegacyPeer client, std::string kind, SFNodeRef rootNode,
                                                   const BrowserWorker::Factory& factory) {
    const auto context = std::make_shared<LegacyBrowser>(std::move(client), std::move(kind), std::move(rootNode));
    if (factory) {
        context->browser_ = factory(context->kind_, context->rootNode_);
        context->browser_->connection = context->client_.identity;
        context->browser_->delegate = context;
    }
    return context;
}

LegacyBrowser::LegacyBrowser(LegacyPeer client, std::string kind, SFNodeRef rootNode)
    : client_(std::move(client)),
      kind_(std::move(kind)),
      rootNode_(std::move(rootNode)),
      isEntitled_(kind_ != kSFBrowserKindFlicket || client_.identity.hasEntitlement(kSFEntitlementFlicketBrowse)) {}

void LegacyBrowser::handle(std::string_view function, const Dictionary& message) {
    const SFNodeRef node = unarchiveNode(message.at(legacy::nodeKey));
    if (!node && !message.at(legacy::nodeKey).isNull()) return daemon_log.error("handleBrowserMessage node is invalid");

    if (!browser_) {
        if (function == legacy::openNode)
            client_.send({{legacy::nodeKey, archive(node ? *node : *rootNode_)},
                          {legacy::errorKey, int{posix::invalidArgument}}});
    } else if (const int status = call(function, node, message)) {
        daemon_log.error("handleBrowserMessage %@ returned %d", function, status);
    }
}

int LegacyBrowser::call(std::string_view function, const SFNodeRef& node, const Dictionary& message) {
    if (function == legacy::openNode)
        return browser_->openNode(node, message.get(legacy::protocolKey, ""),
                                  message.get(legacy::flagsKey, std::uint64_t{0}));
    if (function == legacy::closeNode) return browser_->closeNode(node);
    if (function == legacy::addNode && node) return browser_->addNode(node);
    if (function == legacy::removeNode && node) return browser_->removeNode(node);
    if (const auto mode = message.at(legacy::modeKey).to<std::int64_t>(); function == legacy::setMode && mode) {
        browser_->setMode(*mode);
        return 0;
    }
    return posix::invalidArgument;
}

void LegacyBrowser::reportError(posix::Code code) {
    client_.send({{legacy::nodeKey, archive(*rootNode_)}, {legacy::errorKey, int{code}}});
}

void LegacyBrowser::invalidate() {
    if (!browser_) return;
    browser_->delegate.reset();
    browser_->invalidate();
}

void LegacyBrowser::networkBrowser(BrowserWorker& browser, const SFNodeRef& parent, const std::string& protocol,
                                   int error) {
    Dictionary message{{legacy::nodeKey, archive(*parent)}, {legacy::errorKey, error}};
    if (!protocol.empty()) message[legacy::protocolKey] = protocol;
    if (isEntitled_)
        message[legacy::childrenKey] = archiveNodes(browser.childrenForNode(parent));
    else
        daemon_log.error("%{public}@ is not entitled to browse for Flicket peers", clientName(client_.identity));
    if (kind_ == kSFBrowserKindNetwork && SFNodeIsRoot(*parent))
        message[legacy::sidebarKey] = archiveNodes(browser.sidebarChildren());
    client_.send(std::move(message));
}
