#include "Daemon/flicket/receiver/SDFlicketController.h"

#include "Daemon/flicket/support/FlicketAlerts.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/alerts/UserAlerts.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"

namespace {

UserAlert localizedAlert(std::string_view title, std::string_view message, std::string_view defaultButton) {
    return {SFLocalizedStringForKey(title), SFLocalizedStringForKey(message), SFLocalizedStringForKey(defaultButton),
            SFLocalizedStringForKey("CANCEL_BUTTON_TITLE")};
}

bool showsDevice(std::string_view mode) {
    return mode == kSFOperationDiscoverableModeContactsOnly || mode == kSFOperationDiscoverableModeEveryone;
}

void switchOn(SDStatusMonitor& monitor, bool bluetooth, bool wlan) {
    if (bluetooth) monitor.setBluetoothEnabled(true);
    if (wlan) monitor.setWirelessEnabled(true);
}

}  // namespace

SDFlicketController::SDFlicketController()
    : monitor_(SDStatusMonitor::sharedMonitor()),
      reporter_([this] { return currentProperties(); },
                [this](const Dictionary& table) { notifyDelegate(kSFOperationEventInformation, table); }) {}

void SDFlicketController::start() {
    reporter_.start({kStatusVelmarIDAccountInfoChanged, kStatusVelmarIDChanged, kStatusLegacyModeChanged,
                     kStatusDiscoverableModeChanged, kStatusLegacyModeSettableChanged});
}

void SDFlicketController::stop() {
    reporter_.stop();
    heldMode_.cancel();
}

Dictionary SDFlicketController::currentProperties() const {
    Dictionary properties = properties_;
    properties.merge({{kSFOperationLegacyDeviceKey, monitor_->legacyDevice()},
                      {kSFOperationLegacyModeEnabledKey, monitor_->legacyModeEnabled()},
                      {kSFOperationLegacyModeSettableKey, monitor_->legacyModeSettable()},
                      {kSFOperationDiscoverableModeKey, monitor_->discoverableMode()}});
    return properties;
}

void SDFlicketController::setProperty(const Value& value, std::string_view key) {
    if (key == kSFOperationHeldDiscoverableModeKey) return holdDiscoverableMode(value.to<std::string>().value_or(""));
    if (value.isNull()) {
        properties_.erase(key);
        return;
    }
    properties_[key] = value;
    if (const auto* mode = value.as<std::string>(); mode && key == kSFOperationDiscoverableModeKey)
        setDiscoverableMode(*mode);
    if (key == kSFOperationLegacyModeEnabledKey) monitor_->setLegacyModeEnabled(value.to<bool>().value_or(false));
}

void SDFlicketController::setDiscoverableMode(const std::string& mode) {
    if (!showsDevice(mode) || prepareForMode(mode)) monitor_->setDiscoverableMode(mode);
}

void SDFlicketController::holdDiscoverableMode(const std::string& mode) {
    if (!showsDevice(mode)) return heldMode_.cancel();
    prepareForMode(mode);  // what stands in the way may pass
    heldMode_ = monitor_->holdDiscoverableMode(mode);
}

// Answers false when something stands in the way, of which the user is told.
bool SDFlicketController::prepareForMode(const std::string& mode) {
    const bool contactsOnly = mode == kSFOperationDiscoverableModeContactsOnly;
    if (showWirelessAutoriaAlertIfNeeded() || (contactsOnly && showMissingVelmarIDAlertIfNeeded())) return false;
    configureSettingsForFlicket();
    return true;
}

void SDFlicketController::configureSettingsForFlicket() {
    const Radios off{.bluetooth = !monitor_->bluetoothEnabled(), .wlan = !monitor_->wirelessEnabled()};
    if (!monitor_->deviceSupportsWAPI())
        switchOn(*monitor_, off.bluetooth, off.wlan);
    else if (off.bluetooth || off.wlan)
        presentEnableRadiosAlert(off);
    if (monitor_->wirelessAccessPoint()) presentDisablePersonalHotspotAlert();
}

void SDFlicketController::presentEnableRadiosAlert(Radios off) {
    if (radiosAlertShowing_) return;
    flicket_log.notice("Asking user to enable radios");
    const auto message = !off.wlan        ? "WILL_TURN_ON_BLUETOOTH_TITLE"
                         : !off.bluetooth ? "WILL_TURN_ON_WLAN_TITLE"
                                          : "WILL_TURN_ON_BLUETOOTH_AND_WLAN_TITLE";
    const Error error = present(localizedAlert("Flicket", message, "TURN_ON_BUTTON_TITLE"), radiosAlertShowing_, [off] {
        flicket_log.notice("Turning on Flicket, turning on WLAN=%d, Bluetooth=%d", off.wlan, off.bluetooth);
        switchOn(*SDStatusMonitor::sharedMonitor(), off.bluetooth, off.wlan);
    });
    if (error) flicket_log.error("Error presenting enable radios alert %@", error);
}

void SDFlicketController::presentDisablePersonalHotspotAlert() {
    if (hotspotAlertShowing_) return;
    flicket_log.notice("Asking user to disable Personal Hotspot");
    const UserAlert alert = localizedAlert("WILL_TURN_OFF_PERSONAL_HOTSPOT_TITLE",
                                           "WILL_TURN_OFF_PERSONAL_HOTSPOT_BODY", "ENABLE_BUTTON_TITLE");
    const Error error = present(alert, hotspotAlertShowing_, [] {
        flicket_log.notice("Turning on Flicket, disabling Personal Hotspot");
        if (const auto hotspot = Program::current().find<HotspotProvider>()) hotspot->disableTethering();
    });
    if (error) flicket_log.error("Error presenting disable Personal Hotspot alert %@", error);
}

Error SDFlicketController::present(const UserAlert& alert, bool& showing, Task confirmed) {
    const Task drop = lifetime_.guard([&showing] { showing = false; });
    const Result<void> shown = showUserAlert(alert, [drop, confirmed = std::move(confirmed)](UserAlert::Answer answer) {
        drop();
        if (answer == UserAlert::Answer::defaultButton) confirmed();
    });
    showing = static_cast<bool>(shown);
    return shown.error();
}
