#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/receiver/StateReporter.h"
#include "platform/values/Error.h"

class SDStatusMonitor;
struct UserAlert;

// Lets a client read and change by whom the device can be found, and sees to the radios that this needs.
// Lives on the main queue; owned by its operation. An alert's answer counts even when the controller is gone by then.
class SDFlicketController final : public SettingsWorker {
public:
    SDFlicketController();

    void start() override;
    void stop() override;
    void setProperty(const Value& value, std::string_view key) override;

private:
    struct Radios {
        bool bluetooth, wlan;
    };

    Dictionary currentProperties() const;
    void setDiscoverableMode(const std::string& mode);
    void holdDiscoverableMode(const std::string& mode);
    bool prepareForMode(const std::string& mode);
    void configureSettingsForFlicket();
    void presentEnableRadiosAlert(Radios off);
    void presentDisablePersonalHotspotAlert();
    Error present(const UserAlert& alert, bool& showing, Task confirmed);

    const std::shared_ptr<SDStatusMonitor> monitor_;
    Dictionary properties_;  // what the client has set
    bool radiosAlertShowing_ = false, hotspotAlertShowing_ = false;
    StateReporter reporter_;
    Subscription heldMode_;
    Lifetime lifetime_;
};
