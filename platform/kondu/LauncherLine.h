#pragma once

#include "platform/kondu/Peer.h"
#include "platform/queues/Lifetime.h"
#include "platform/streams/Stream.h"
#include "platform/values/Result.h"

namespace kondu {

// A program's line to its device's launcher, which connects clients to services and says who the caller is.
// Published in the Program by whoever starts it. For any thread; handlers come on the line's own queue, so they hand
// on and return.
class LauncherLine {
public:
    // The stream has not been started.
    using Accept = std::function<void(std::unique_ptr<Stream>, Peer)>;
    struct Anonymous {
        Endpoint endpoint;
        Subscription listening;
    };

    static std::shared_ptr<LauncherLine> current();
    static std::shared_ptr<LauncherLine> of(Program& program);

    virtual ~LauncherLine() = default;

    // Both answer at once, with a stream that may be written to at once. It ends when nobody is, or will be, there.
    // `refused` comes besides, in any order with that end, when no manifest holds the name.
    virtual std::unique_ptr<Stream> connect(const std::string& service, Task refused = {}) = 0;
    virtual std::unique_ptr<Stream> connect(Endpoint endpoint) = 0;

    // Fails unless the program's manifest holds the name and nobody listens on it yet. Clients that came earlier have
    // been waiting and are accepted now.
    virtual Result<Subscription> listen(const std::string& service, Accept accept) = 0;
    virtual Anonymous listen(Accept accept) = 0;

    // The launcher ends no idle program that holds one of these. It costs no system call.
    virtual Subscription beginTransaction() = 0;
    // One that waits for the user. The launcher is told, and so does not wake the program to ask whether it is idle.
    virtual Subscription beginLastingTransaction() { return beginTransaction(); }
    // The launcher's word that the program is about to be ended. An idle one ends as soon as the transactions that
    // these handlers begin are closed.
    virtual Subscription onTerminationImminent(Task handler) = 0;
    // Asks to be ended, with status 0, by the same exchange, as soon as no transaction is open: no client is lost.
    virtual void endWhenIdle() = 0;

    virtual const Peer& self() const = 0;  // this program as others see it
};

}  // namespace kondu
