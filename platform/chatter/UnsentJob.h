#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/values/Result.h"

class Chatterhub;

// The standing job that brings the daemon back, after a crash or a restart of the device, while anything is unsent or
// not yet downloaded. Lives on the main queue.
class UnsentJob {
public:
    static constexpr const char* name = "com.velmar.parleyd.unsent";

    explicit UnsentJob(Chatterhub& hub);

    Result<void> hold();  // before a row that is to be sent or downloaded
    // Looks at the store in a moment: fails what nobody can send any more, and lets go when nothing is left. The moment
    // spares a conversation from writing the job anew for each message.
    void reviewSoon();
    void review();

private:
    Result<void> failAbandoned();

    Chatterhub& hub_;
    Timer reviewing_;
    Subscription transaction_;  // while the job is held: it would start an idle daemon again at once
};
