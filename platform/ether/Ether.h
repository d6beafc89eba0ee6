#pragma once

#include "platform/streams/Stream.h"
#include "platform/values/Result.h"

// The way to the neighbourhood, through which all passes that goes from device to device.
// For any queue.
class Ether {
public:
    // The one published in the program (a test's MemoryEther), else that of the neighbourhood process.
    static std::shared_ptr<Ether> current();

    virtual ~Ether() = default;
    virtual Result<std::unique_ptr<Stream>> connect() = 0;
};
