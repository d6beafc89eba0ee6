#pragma once

#include "vuvidir/nearby/SessionRequests.h"
#include "vuvidir/nearby/Sessions.h"

namespace nearby {

inline constexpr std::size_t sessionsOfServiceMax = 16;

// Serves one client, and holds what is that client's: a service with its sessions, or one session. Lives on the
// sessions' queue. With its end they end, in order.
class SessionDesk final : public SFSessionRequests {
public:
    explicit SessionDesk(std::shared_ptr<Sessions> table) : table_(std::move(table)) {}
    ~SessionDesk() override;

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
    Result<void> apply(const SFServiceSettings& settings);
    Result<void> called(const std::shared_ptr<Session>& session, const Dictionary& request);
    bool makeRoomFor(const Session& caller);
    void hold(const std::shared_ptr<Session>& session, Done activated = {});
    std::shared_ptr<Session> find(std::uint64_t sessionID) const;

    const std::shared_ptr<Sessions> table_;
    Listener listener_;  // from the activation on
    std::map<std::uint64_t, std::shared_ptr<Session>> sessions_;

    // Of a service
    Subscription service_, advertisement_;
    Dictionary action_;
    std::shared_ptr<PinJudge> judge_;

    Subscription disconnections_;
    Lifetime lifetime_;
};

}  // namespace nearby
