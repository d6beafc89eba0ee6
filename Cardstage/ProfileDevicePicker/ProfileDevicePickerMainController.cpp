#include "Cardstage/ProfileDevicePicker/ProfileDevicePickerMainController.h"

#include <algorithm>

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "platform/ui/AlertController.h"
#include "platform/ui/Locale.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/SetupRequests.h"
#include "vuvidir/setup/SFSystemSession.h"

namespace {

constexpr Log profileLog{"ProfileDevicePickerViewController"};
constexpr Duration scanTime = 2s, installTimeMax = 30s;
constexpr std::uint32_t highScanRate = 4;
constexpr std::int64_t noProfileStatus = -6745;

struct DeviceKind {
    std::uint32_t flag;
    std::string_view modelPrefix;
};
constexpr DeviceKind kinds[] = {
    {SFDevicePickerTVBoxes, "Telvane"}, {SFDevicePickerSpeakers, "Sonvale1,"}, {SFDevicePickerSpeakers, "Roomel1,"}};

std::string shownName(const SFDevice& device) { return device.name.empty() ? "?" : device.name; }

// Has no pages, only alerts: the list of devices, and then one result.
class ProfileDevicePickerMainController final : public CSGBaseMainController {
public:
    ProfileDevicePickerMainController() : CSGBaseMainController({.log = profileLog}) {}

private:
    void configure(const PLSRemoteAlertConfigurationContext&) override {
        pickerFlags_ = userInfo.get("pickerFlags", SFDevicePickerSpeakers);
    }

    void start() override { _discoveryStart(); }

    void stop() override {
        _discoveryStop();
        systemSession_.reset();
        installTimeoutTimer_.cancel();
    }

    void _discoveryStart() {
        SFDeviceDiscovery& discovery = deviceDiscovery_.emplace();
        discovery.discoveryFlags = SFDiscoveryNearbyInfo;
        discovery.purpose = "ProfileDevicePicker";
        discovery.setScanRate(highScanRate);
        discovery.timeout = scanTime;
        discovery.deviceFoundHandler = [this](const SFDevice& device) { _discoveryFoundDevice(device); };
        discovery.timeoutHandler = [this] { _discoveryTimeout(); };
        discovery.activateWithCompletion([this](const Error& error) {
            if (!error) return flow.log.info("Discovery started");
            flow.log.error("### Discovery start failed: %@", error);
            _discoveryTimeout();  // which would never come
        });
    }

    void _discoveryStop() { deviceDiscovery_.reset(); }

    void _discoveryFoundDevice(const SFDevice& device) {
        const bool isWanted = std::ranges::any_of(kinds, [&](const DeviceKind& kind) {
            return (pickerFlags_ & kind.flag) && device.model.starts_with(kind.modelPrefix);
        });
        if (!isWanted) return flow.log.debug("Discovery ignoring mismatch: %@", device);
        if (device.identifier == Uuid()) return flow.log.error("### Discovery ignoring without identifier: %@", device);
        flow.log.info("Discovery found: %@", device);
        devices_[device.identifier] = device;
    }

    void _discoveryTimeout() {
        if (!deviceDiscovery_) return;
        flow.log.info("Discovery timeout. Showing picker with %ld devices", devices_.size());
        _discoveryStop();
        if (!dismissed()) _pickerAlertShow();
    }

    void _pickerAlertShow() {
        if (devices_.empty())
            return showResult("CHOOSE_NO_DEVICES_TITLE", CSGLocalizedString("CHOOSE_NO_DEVICES_INFO"),
                              kSFStatusNotFound);

        std::vector<SFDevice> sorted;
        for (const auto& [identifier, device] : devices_) sorted.push_back(device);
        std::ranges::stable_sort(sorted, [locale = ui::Locale::current()](const SFDevice& a, const SFDevice& b) {
            return locale.sortsBefore(shownName(a), shownName(b));
        });
        std::vector<ui::AlertAction> actions;
        for (const SFDevice& device : sorted)
            actions.push_back({.title = shownName(device),
                               .handler = guard([this, device] { _pickerAlertHandlePickedDevice(device); })});
        actions.push_back({.title = CSGLocalizedString("CANCEL"),
                           .handler = guard([this] { _pickerAlertCanceled(); }),
                           .style = ui::AlertAction::Style::cancel});

        std::pair<const char*, const char*> keys{"CHOOSE_DEVICE_TITLE", "CHOOSE_DEVICE_INFO"};
        if (pickerFlags_ == SFDevicePickerTVBoxes) keys = {"CHOOSE_TELVANE_TITLE", "CHOOSE_TELVANE_INFO"};
        if (pickerFlags_ == SFDevicePickerSpeakers) keys = {"CHOOSE_TITLE_ROOMEL", "CHOOSE_INFO_ROOMEL"};
        presentViewController(
            ui::makeAlert(CSGLocalizedString(keys.first), CSGLocalizedString(keys.second), std::move(actions)),
            ui::Animated::yes);
    }

    void _pickerAlertHandlePickedDevice(const SFDevice& device) {
        if (dismissed()) return;
        const auto* profile = userInfo.find<Bytes>("profileData");
        if (!profile) return _pickerAlertShowError(SFStatusError(noProfileStatus));
        SFSystemSession& session = systemSession_.emplace();
        session.peerDevice = device;
        session.activate();
        session.installProfileWithData(*profile, [this](const Error& error) { installed(error); });
        installTimeoutTimer_.arm(installTimeMax);
    }

    void installed(const Error& error) {
        installTimeoutTimer_.cancel();
        systemSession_.reset();
        if (dismissed()) return;
        error ? _pickerAlertShowError(error) : _pickerAlertShowSuccess();
    }

    void _pickerAlertShowError(const Error& error) {
        showResult("CHOOSE_INSTALL_FAILED_TITLE",
                   CSGLocalizedStringWithFormat("CHOOSE_INSTALL_FAILED_INFO_FORMAT", error.code), error.code);
    }

    void _pickerAlertShowSuccess() { showResult("CHOOSE_SUCCESS_TITLE", {}, 0); }

    void _pickerAlertCanceled() {
        flow.log.info("Cancel");
        dismiss(CSGDismissReasonFinished);
        report(kSFStatusCancelled);
    }

    void showResult(std::string_view titleKey, std::string message, std::int64_t errorCode) {
        presentViewController(ui::makeAlert(CSGLocalizedString(titleKey), std::move(message),
                                            {{.title = CSGLocalizedString("OK_BUTTON_TITLE"),
                                              .handler = guard([this] { dismiss(CSGDismissReasonFinished); })}}),
                              ui::Animated::yes);
        report(errorCode);
    }

    static void report(std::int64_t errorCode) {
        std::ignore = DistributedCenter::current()->post(kSFDeviceProfileNotification, "com.velmar.conveyd",
                                                         Dictionary{{"errorCode", errorCode}},
                                                         DistributedCenter::Delivery::immediate);
    }

    std::uint32_t pickerFlags_ = 0;
    std::map<Uuid, SFDevice> devices_;
    std::optional<SFDeviceDiscovery> deviceDiscovery_;
    std::optional<SFSystemSession> systemSession_;
    Timer installTimeoutTimer_{Program::current().mainQueue, [this] { installed(SFStatusError(kSFStatusTimeout)); }};
};

}  // namespace

ui::CardClasses profilePickerCards() {
    return {ui::CardClasses::row<ProfileDevicePickerMainController>("ProfileDevicePickerMainController")};
}
