#pragma once

#include "vuvidir/nearby/ClientSessions.h"

namespace nearby {

inline constexpr std::size_t sessionsOfServiceMax = 16;

// A service that a client offers: the action that it advertises, the PIN that proves its callers, and its sessions. All
// end with it. Lives on the sessions' queue.
class OfferedService {
public:
    OfferedService(std::shared_ptr<Sessions> table, const std::string& identifier,
                   const ClientSessions::Listener& listener);

    Result<void> open(const std::string& identifier, const SFServiceSettings& settings);  // from then on it is called
    Result<void> apply(const SFServiceSettings& settings);

    std::shared_ptr<Session> find(std::uint64_t sessionID) const { return sessions_.find(sessionID); }
    void send(const SFRecipients& recipients, const Message& message, const ClientSessions::Done& done) const;

private:
    Result<void> called(const std::shared_ptr<Session>& session, const Dictionary& request);
    bool makeRoomFor(const Session& caller);

    const std::shared_ptr<Sessions> table_;
    Subscription registration_, advertisement_;
    Dictionary action_;
    ClientSessions sessions_;
    Lifetime lifetime_;
    const std::shared_ptr<PinJudge> judge_;
};

}  // namespace nearby
