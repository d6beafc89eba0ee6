#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// Follows the fact `wifi-health`. It reports each change, but of the status that it finds only a bad one. Lives on its
// queue, and watches from its making to its end; the handler never runs inside a call.
class SFWiFiHealthMonitor {
public:
    enum class Status : std::int64_t { unknown, good, bad, bad8021x };

    SFWiFiHealthMonitor(std::shared_ptr<Queue> queue, std::function<void(Status)> statusHandler);

    void reset();  // forgets what was wrong

    static bool isBad(Status status) { return status == Status::bad || status == Status::bad8021x; }
    static const char* nameOf(Status status);
    std::string description() const;

private:
    Subscription changes_;
    Lifetime lifetime_;
};
