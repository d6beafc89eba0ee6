#pragma once

#include "platform/kondu/Interface.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// One client's way to conveyd's client service: a connection, or inside conveyd the service itself. Lives on its queue,
// where replies and calls from the daemon come, in order and never inside a call. With its end the daemon lets go of
// all that the client held.
class SFClientLine {
public:
    SFClientLine(std::shared_ptr<Queue> queue, Task interrupted);  // after an interruption a call reaches a new daemon
    ~SFClientLine();

    const std::shared_ptr<kondu::Target>& service() const { return service_; }
    template <class Requests>
    std::shared_ptr<Requests> remote() const {
        return kondu::makeProxy<Requests>(service_);
    }

    // For an argument through which the daemon calls back. Calls reach the object only while this line lasts.
    template <class Listener>
    std::shared_ptr<Listener> exported(Listener& object) const {
        const std::shared_ptr<Listener> unowned(std::shared_ptr<void>(), &object);
        return kondu::makeProxy<Listener>(onQueue(kondu::targetOf<Listener>(unowned)));
    }

private:
    std::shared_ptr<kondu::Target> onQueue(std::shared_ptr<kondu::Target> object) const;

    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<kondu::Connection> connection_;  // none inside conveyd
    std::shared_ptr<kondu::Target> service_;
    Lifetime lifetime_;
};
