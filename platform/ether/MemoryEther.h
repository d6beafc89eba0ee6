#pragma once

#include "platform/ether/Ether.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"

// The neighbourhood inside a test's process, for the virtual engine. Declare it after the world:
//
//     MemoryEther ether{world.engine};
//     phone.publishInEachProgram<Ether>(ether.entrance());
//
// Used from the test's body.
class MemoryEther {
public:
    explicit MemoryEther(Engine& engine);

    std::shared_ptr<Ether> entrance() const;  // may outlive this object

    // A device that is not in the test advertises these bytes, until the subscription ends.
    Subscription advertise(const Bytes& advertisement);
    void setFailure(Error error);  // while there is one, starting to advertise or to scan fails with it

    std::vector<Bytes> advertisements() const;  // what is on the air
    std::size_t scannerCount() const;

private:
    class Entrance;

    Device device_;
    Program program_;
    const std::shared_ptr<Entrance> entrance_;
};
