#pragma once

#include "platform/pairing/PairedRegistryDevice.h"
#include "platform/values/Error.h"

namespace kondu {
class Connection;
}

// Takes an archived watch back into use. For any thread.
class PairedRegistryMigrator {
public:
    static std::shared_ptr<PairedRegistryMigrator> sharedMigrator();
    PairedRegistryMigrator();

    // Completes once, on the main queue: when the watch is no longer archived, or with why not.
    void beginMigrationWithDevice(const PairedRegistryDevice& device, std::function<void(const Error&)> completion);

private:
    const std::shared_ptr<kondu::Connection> courier_;
};
