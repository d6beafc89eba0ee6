#pragma once

#include "etherd/Switchboard.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Timer.h"
#include "platform/values/Files.h"

// The neighbourhood process: lets in the programs that connect, and ends its program when none has been there for a
// while. Lives on the main queue.
class NeighbourhoodServer {
public:
    NeighbourhoodServer(Path folder, const Path& stateFolder, Descriptor listener);

private:
    void acceptLines();
    void endIfUnused();

    const Path folder_;
    Timer unused_;
    etherd::Switchboard switchboard_;
    std::unique_ptr<Watch> listener_;
    Lifetime lifetime_;
};
