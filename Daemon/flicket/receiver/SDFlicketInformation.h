#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/receiver/StateReporter.h"

// The state of the radios and of what competes for them, as operation properties. For any queue of the program.
Dictionary radioInformation();

// Tells a client the state of the radios and the device's name, and lets it switch Wi-Fi and Bluetooth.
// Lives on the main queue; owned by its operation, or by the file manager's server.
class SDFlicketInformation final : public SettingsWorker {
public:
    SDFlicketInformation();

    void start() override;
    void stop() override { reporter_.stop(); }
    void setProperty(const Value& value, std::string_view key) override;

private:
    StateReporter reporter_;
};
