#pragma once

#include "Daemon/core/BrowserWorker.h"
#include "Daemon/core/LegacyContext.h"

// A client's browser: its messages become calls, the browser's changes become messages.
class LegacyBrowser final : public LegacyContext, public SDNetworkBrowserDelegate {
public:
    // Without a factory nothing can be browsed: each "OpenNode" is answered with an error.
    static std::shared_ptr<LegacyBrowser> make(LegacyPeer client, std::string kind, SFNodeRef rootNode,
                                               const BrowserWorker::Factory& factory);
    LegacyBrowser(LegacyPeer client, std::string kind, SFNodeRef rootNode);

    void handle(std::string_view function, const Dictionary& message) override;
    void reportError(posix::Code code) override;
    void invalidate() override;

private:
    int call(std::string_view function, const SFNodeRef& node, const Dictionary& message);
    void networkBrowser(BrowserWorker& browser, const SFNodeRef& parent, const std::string& protocol,
                        int error) override;

    const LegacyPeer client_;
    const std::string kind_;
    const SFNodeRef rootNode_;
    const bool isEntitled_;  // to see the children
    std::shared_ptr<BrowserWorker> browser_;
};
