#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/values/Error.h"

namespace kondu {
class Connection;
}

// A daemon that a tool cannot do without, and the name of one of its services.
struct NeededDaemon {
    std::string_view name, service;
};

// Asks a daemon for a sign of life, since a tool that only listens to it cannot tell a dead one from one that has
// nothing to say. Without one it ends the program with a failure. Lives on the main queue.
class SignOfLife {
public:
    SignOfLife(const NeededDaemon& daemon, Task heard);

private:
    void ask();
    void answered(const Error& error);

    const std::string daemon_;
    std::shared_ptr<kondu::Connection> connection_;
    Task heard_;
    Timer hint_, retry_, limit_;
    Lifetime lifetime_;
};
