#pragma once

#include "vuvidir/Queues.h"
#include "vuvidir/SFClientLine.h"

// What all clients of the nearby agent have in common. Set the queue and the handlers, then activate; from then on the
// object lives on that queue. Handlers run there, in order and never inside a call of the owner, and may invalidate or
// destroy it. The activation's completion comes once, first. All that it holds in the daemon ends with it.
class SFNearbyClient {
public:
    using Completion = std::function<void(Error)>;

    SFNearbyClient() = default;
    SFNearbyClient(const SFNearbyClient&) = delete;
    virtual ~SFNearbyClient() = default;

    std::shared_ptr<Queue> dispatchQueue = SFMainQueue();
    Task interruptionHandler;  // the daemon was lost
    Task invalidationHandler;

    // After it only the invalidation handler runs, once, also if the object is gone by then. Destruction alone runs
    // none.
    void invalidate();
    bool invalidated() const { return invalidated_; }

protected:
    SFClientLine& line();  // made at the first use; not after invalidate()

    // Nothing once the object is invalidated or gone.
    template <class Callback>
    auto guard(Callback callback) const {
        return lifetime_.guard(std::move(callback));
    }
    void later(Task task) const { dispatchQueue->async(guard(std::move(task))); }

    // Calls one of the owner's handlers, if it is set. False: that invalidated or destroyed the object; touch nothing.
    template <class Handler, class... Arguments>
    bool tell(Handler handler, Arguments&&... arguments) const {
        bool goesOn = false;
        auto check = guard([&] { goesOn = !invalidated_; });
        if (handler) handler(std::forward<Arguments>(arguments)...);
        check();
        return goesOn;
    }

    virtual void interrupted() {}  // before the interruption handler
    virtual void stopped() {}      // inside invalidate(), before the line ends; call no handler

private:
    std::unique_ptr<SFClientLine> line_;
    bool invalidated_ = false;
    Lifetime lifetime_;
};
