#pragma once

#include "vuvidir/nearby/OfferedService.h"

namespace nearby {

// Takes the requests of one client, which has a service or one session. These end with it. Lives on the sessions'
// queue.
class SessionDesk final : public SFSessionRequests {
public:
    explicit SessionDesk(std::shared_ptr<Sessions> table) : table_(std::move(table)) {}

    void serviceActivate(std::string identifier, SFServiceSettings settings, Listener listener, Done done) override;
    void serviceUpdate(SFServiceSettings settings, Done done) override;
    void serviceEndSession(std::uint64_t sessionID, std::int32_t status) override;
    void sessionActivate(Uuid peer, std::string service, std::string contactIdentifier, Listener listener,
                         Done done) override;
    void sessionPairSetup(bool stayPaired, Done done) override;
    void sessionTryPIN(std::string pin) override;
    void sessionSendMessage(SFRecipients recipients, Message message, Done done) override;
    void sessionSendRequest(std::uint64_t sessionID, Message request, kondu::Reply<Message, Error> response) override;
    void observeDisconnections(std::shared_ptr<SFDisconnectionListener> listener, Done done) override;

private:
    std::shared_ptr<Session> find(std::uint64_t sessionID) const;  // of a service; else the only one

    const std::shared_ptr<Sessions> table_;
    std::unique_ptr<OfferedService> service_;
    std::optional<ClientSessions> session_;
    Subscription disconnections_;
};

}  // namespace nearby
