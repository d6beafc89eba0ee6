#pragma once

#include <map>

#include "Daemon/core/LegacyContext.h"
#include "Daemon/core/SDNetworkOperation.h"
#include "platform/queues/Timer.h"

// A client's operation: its messages become calls, the operation's events become messages. As a listener it also keeps
// the receiver operations that it has announced, until a client takes them over.
class LegacyOperation final : public LegacyContext,
                              public SDNetworkOperationDelegate,
                              public std::enable_shared_from_this<LegacyOperation> {
public:
    static constexpr Duration claimLimit = 60s;  // any stranger can cause an announcement

    static std::shared_ptr<LegacyOperation> make(LegacyPeer client, std::shared_ptr<SDNetworkOperation> operation);
    LegacyOperation(LegacyPeer client, std::shared_ptr<SDNetworkOperation> operation);

    void handle(std::string_view function, const Dictionary& message) override;
    void reportError(posix::Code code) override;
    void invalidate() override;

    std::shared_ptr<SDNetworkOperation> takeAnnounced(const std::string& name);  // nullptr: not one of ours

private:
    struct Announced {
        std::shared_ptr<SDNetworkOperation> receiver;
        std::unique_ptr<Timer> expiry;
    };

    void setProperty(const Dictionary& message);
    void networkOperation(SDNetworkOperation& operation, SFOperationEvent event, const Dictionary& results) override;
    std::optional<std::string> announceReceiver(const Dictionary& results);
    void dropAnnounced(std::string name);

    const LegacyPeer client_;
    const std::shared_ptr<SDNetworkOperation> operation_;
    std::map<std::string, Announced> announced_;
};
