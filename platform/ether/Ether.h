#pragma once

#include "platform/streams/Stream.h"
#include "platform/values/Result.h"

// The way to the neighbourhood, in which the devices of one machine and user hear each other's radios.
// For any queue.
class Ether {
public:
    // The one published in the program (a test's MemoryEther), else that of the neighbourhood process.
    static std::shared_ptr<Ether> current();

    virtual ~Ether() = default;
    virtual Result<std::unique_ptr<Stream>> connect() = 0;
};
