#pragma once

#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"

// Does something again some time after it has failed, and keeps wardend running until then. Lives on the main queue.
class Retry {
public:
    Retry(Duration pause, Task again) : pause_(pause), timer_(Program::current().mainQueue, std::move(again)) {}

    void after(const Error& error) {
        if (error)
            timer_.arm(pause_);
        else
            timer_.cancel();
        staying_ = error ? kondu::LauncherLine::current()->beginTransaction() : Subscription();
    }

private:
    const Duration pause_;
    Timer timer_;
    Subscription staying_;
};
