#pragma once

#include "platform/ether/Neighbourhood.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Timer.h"
#include "platform/values/Files.h"

// The neighbourhood process: lets in the radios that connect, and ends its program when none has been there for a
// while. Lives on the main queue.
class NeighbourhoodServer {
public:
    NeighbourhoodServer(Path folder, Descriptor listener);

private:
    void acceptRadios();
    void endIfUnused();

    const Path folder_;
    Timer unused_;
    ether::Neighbourhood neighbourhood_;
    std::unique_ptr<Watch> listener_;
    Lifetime lifetime_;
};
