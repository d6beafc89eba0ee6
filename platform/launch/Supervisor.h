#pragma once

#include <list>
#include <map>

#include "platform/launch/Member.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"

namespace launch {

// Looks after the program of one manifest: starts it when it is needed, and keeps its clients and events until a life
// of it has confirmed them. Lives on the launcher's queue; owned by the Launcher.
class Supervisor {
public:
    using Spawn = std::function<Result<Member*>(const Manifest&)>;

    static constexpr std::size_t waitingMax = 1024;

    Supervisor(Manifest manifest, Spawn spawn, std::function<bool()> isWanted);

    void deliver(Message work);  // a connection or an event
    void confirmed(std::uint64_t number);
    void startIfNeeded();
    void startNow();  // unless it runs; whatever the delay
    void stop();      // for good

    // A process that a person has started takes the place of the running one, as soon as that has ended.
    void takeOver(Member& member);
    void ended(Member& member, int status);

    const Manifest manifest;

private:
    bool wakesNobody(const Message& work) const;
    void attach(Member& member);

    const Spawn spawn_;
    const std::function<bool()> isWanted_;
    const std::shared_ptr<Queue> queue_;
    Member* member_ = nullptr;
    std::list<Member*> successors_;
    std::map<std::uint64_t, Message> waiting_;
    std::set<std::uint64_t> repeated_;  // waiting events that came again, perhaps after the program had handled them
    std::uint64_t lastWork_ = 0;

    Instant startedAt_;
    bool hasStarted_ = false, hasServed_ = false, crashed_ = false, stopped_ = false;
    int shortLives_ = 0;
    Backoff nextStart_;
    Lifetime lifetime_;
};

}  // namespace launch
