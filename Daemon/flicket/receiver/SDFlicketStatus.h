#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/receiver/StateReporter.h"

// Tells a client whether beaming is running in legacy mode. Lives on the main queue; owned by its operation.
class SDFlicketStatus final : public StatusWorker {
public:
    SDFlicketStatus();

    void start() override;
    void stop() override { reporter_.stop(); }

private:
    StateReporter reporter_;
};
