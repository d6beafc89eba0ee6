#pragma once

#include "platform/kondu/Listener.h"

// The two services of one adapter, and their clients. Lives on the main queue.
class Doors {
public:
    // Sets the connection up and answers yes, or answers no.
    using Admit = std::function<bool(const std::shared_ptr<kondu::Connection>&)>;

    void open(std::initializer_list<const char*> services, Admit admit);
    // No request is handled any more. New clients wait for the program's next life; the present ones lose their
    // connection, and repeat there what was not answered.
    void close();

private:
    std::vector<std::shared_ptr<kondu::Listener>> listeners_;
    std::vector<std::weak_ptr<kondu::Connection>> clients_;
    Lifetime lifetime_;
};
