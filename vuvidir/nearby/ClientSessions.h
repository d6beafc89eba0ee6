#pragma once

#include "vuvidir/nearby/SessionRequests.h"
#include "vuvidir/nearby/Sessions.h"

namespace nearby {

// The sessions of one client, which hears of each from its beginning to its end. With this object they end, in order,
// and the client hears no more. Lives on the sessions' queue.
class ClientSessions {
public:
    using Listener = SFSessionRequests::Listener;
    using Done = SFSessionRequests::Done;

    ClientSessions(std::shared_ptr<Sessions> table, Listener listener)
        : table_(std::move(table)), listener_(std::move(listener)) {}
    ~ClientSessions();

    void add(const std::shared_ptr<Session>& session, Done activated = {});  // done when it begins, or never will
    std::shared_ptr<Session> find(std::uint64_t sessionID) const;
    const std::map<std::uint64_t, std::shared_ptr<Session>>& all() const { return sessions_; }

private:
    const std::shared_ptr<Sessions> table_;
    const Listener listener_;
    std::map<std::uint64_t, std::shared_ptr<Session>> sessions_;
    Lifetime lifetime_;
};

}  // namespace nearby
