#pragma once

#include "platform/plinthos/GuestProtocol.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Program.h"
#include "plinthos/Compositor.h"

// How long a guest may take to start and fill its layer.
inline constexpr Duration guestStartLimit = 15s;

// The connection to a program that fills a layer. Its owner is the host that the guest calls; nothing reaches it once
// the line is destroyed.
template <class Guest>
class GuestLine {
public:
    template <class Host>
    GuestLine(std::shared_ptr<kondu::Connection> connection, Host& host, Task lost)
        : connection_(std::move(connection)), guest_(connection_->remote<Guest>()) {
        connection_->exportObject<Host>(plinthos::unowned(host));
        connection_->interrupted = connection_->invalidated = lifetime_.guard(std::move(lost));
    }
    ~GuestLine() { connection_->invalidate(); }

    Guest* operator->() const { return guest_.get(); }

    // `settled` comes when the guest has dealt with all calls so far, or never will.
    void settle(Task settled) const {
        guest_->settle([settled = std::move(settled)](const Error&) { settled(); });
    }
    void handle(const screen::Action& action, Done done) const {
        guest_->handle(action);
        if (done) settle([done] { done({}); });
    }

private:
    const std::shared_ptr<kondu::Connection> connection_;
    const std::shared_ptr<Guest> guest_;
    Lifetime lifetime_;
};

inline std::shared_ptr<kondu::Connection> connectToGuest(std::string service) {
    return plinthos::connectOnce(std::move(service), Program::current().mainQueue);
}
