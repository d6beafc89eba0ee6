#include "Daemon/setup-agents/remote/SDAutoFillAgent.h"

#include <algorithm>

#include "Daemon/setup-agents/PreferenceReader.h"
#include "Daemon/setup-agents/remote/AutoFillKeys.h"
#include "Daemon/setup-agents/remote/AutoFillLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

constexpr Duration uiDelay = 500ms;  // the lock screen is still sliding away

bool isReadableURL(std::string_view url) {
    const auto isBlankOrControl = [](unsigned char letter) { return letter <= ' ' || letter == 0x7F; };
    return !url.empty() && std::ranges::none_of(url, isBlankOrControl) && percentUnescaped(url);
}

// Of several with one name the last counts.
std::string queryItem(std::string_view url, const std::string& name) {
    url = url.substr(0, url.find('#'));
    std::string value;
    if (const std::size_t mark = url.find('?'); mark != url.npos)
        for (const std::string& item : split(url.substr(mark + 1), '&'))
            if (item.starts_with(name + "=")) value = percentUnescaped(item.substr(name.size() + 1)).value_or("");
    return value;
}

}  // namespace

std::shared_ptr<SDAutoFillAgent> SDAutoFillAgent::sharedAgent() { return Program::current().shared<SDAutoFillAgent>(); }

void SDAutoFillAgent::activate(const std::shared_ptr<Queue>& queue) {
    autoFillLog.info("Activate");
    queue_ = queue;
    notificationManager_ = SDNotificationManager::sharedManager();
    notificationManager_->activate();
    desk_.emplace(queue);
    desk_->granted = [this](const Uuid& device) {
        if (offers_) offers_->granted(device);
    };
    desk_->sessionStopped = [this] {
        if (offers_) offers_->grantingStopped();
    };
    prefsChanged();
    queue->program.background(ensureKeychainCleaned);
}

void SDAutoFillAgent::invalidate() {
    autoFillLog.info("Invalidate");
    deviceChanges_.clear();
    offers_.reset();
    remotes_.reset();
    desk_.reset();
    uiDelayTimer_.reset();
}

void SDAutoFillAgent::prefsChanged() {
    queue_->assertCurrent();
    const PreferenceReader reader{autoFillLog, logLevel::info};
    const bool wasGranting = prefGrantingEnabled_;
    reader.read(prefGrantingEnabled_, "rafGrantingEnabled", SFDeviceClassCodeGet() == SFDeviceClassPhone, "Enabled");
    if (wasGranting && !prefGrantingEnabled_) autoFillLog.info("### Granting disabled via default");
    reader.read(settings_.prefRateLimitDisabled, "rafRateLimitDisabled", false, "Rate limiting disabled");
    reader.read(prefRequestingEnabled_, "rafRequestingEnabled", false, "Requesting enabled");
    reader.read(settings_.prefRequiresProx, "rafRequiresProx", true, "Requires prox");
    reader.read(settings_.prefPairedTVAllowed, "rafAllowPairedTV", false, "Paired TVs allowed");
    reader.read(proximityEnabled_, "saClientEnabled", true, "Proximity monitoring enabled");
    reader.store(scanningEnabled_, prefGrantingEnabled_, "Scanning enabled");
    update();
}

// The scans start only on an unlocked screen, but outlast a lock for as long as that stays on.
void SDAutoFillAgent::update() {
    if (!prefGrantingEnabled_ && !prefRequestingEnabled_)
        deviceChanges_.clear();
    else if (deviceChanges_.empty())
        observeDevice();
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const bool screenOn = !deviceChanges_.empty() && monitor->screenOn();

    if (!screenOn || !scanningEnabled_) {
        offers_.reset();
        desk_->takePickerDown();
    } else if (!offers_ && monitor->deviceUIUnlocked()) {
        offers_.emplace(queue_, settings_, static_cast<const Surroundings&>(*this), *notificationManager_);
    }

    if (!screenOn || !proximityEnabled_)
        remotes_.reset();
    else if (!remotes_ && monitor->deviceUIUnlocked())
        remotes_.emplace(queue_);

    if (testingService_) autoFillLog.error("### Requesting AutoFill from daemon is not supported on current platform");
}

void SDAutoFillAgent::observeDevice() {
    const auto center = NotificationCenter::current();
    deviceChanges_.push_back(center->observeOn(queue_, kStatusScreenStateChanged, [this](auto&) {
        const bool screenOn = SDStatusMonitor::sharedMonitor()->screenOn();
        autoFillLog.notice("Screen state changed to %{public}s", screenOn ? "on" : "off");
        if (!screenOn && !offers_) notificationManager_->tvAutoFillRemoveAll();
        update();
    }));
    deviceChanges_.push_back(
        center->observeOn(queue_, kStatusUILockStatusChanged, [this](auto&) { uiLockStatusChanged(); }));
}

void SDAutoFillAgent::uiLockStatusChanged() {
    const bool unlocked = SDStatusMonitor::sharedMonitor()->deviceUIUnlocked();
    autoFillLog.notice("UI lock status changed to %{public}s", unlocked ? "unlocked" : "locked");
    if (!unlocked) {
        deactivateUIDelay();
    } else if (!uiDelayTimer_) {
        autoFillLog.info("Activate UI delay timer");
        uiDelayTimer_.emplace(queue_, [this] {
            autoFillLog.info("UI delay timer firing");
            if (offers_) offers_->uiDelayEnded();
            deactivateUIDelay();
        });
        uiDelayTimer_->arm(uiDelay);
    }
    update();
}

void SDAutoFillAgent::deactivateUIDelay() {
    autoFillLog.info("Deactivate UI delay timer");
    if (offers_) offers_->uiDelayCancelled();
    uiDelayTimer_.reset();
}

void SDAutoFillAgent::setPreventNotifications(bool prevents) {
    PreferenceReader{autoFillLog}.store(settings_.preventNotifications, prevents, "Prevent notifications");
}

// The query may hold a PIN.
Error SDAutoFillAgent::triggerProximityAutoFillDetectedWithURL(std::string_view url) {
    const std::string_view withoutQuery = url.substr(0, url.find_first_of("?#"));
    if (!isReadableURL(url)) {
        autoFillLog.error("### Failed to get components from url: %@", withoutQuery);
        return SFStatusError(kSFStatusParameter);
    }
    if (const auto device = offers_ ? offers_->deviceWithAddress(queryItem(url, "bt")) : std::nullopt)
        logPrint(autoFillLog, logLevel::verbose, "Already found device, adding identifier to extra info: %@", *device);
    autoFillLog.info("Triggering AutoFill from URL: %@", withoutQuery);
    return {};
}

void SDAutoFillAgent::testUI(std::string_view argument) {
    autoFillLog.warning("Testing AutoFill UI (%@)", argument);
    if (argument == "-pw")
        return desk_->passwordPickerStart({}, [](const auto& username, const auto& password, const Error& error) {
            autoFillLog.warning("Test picker completed: user name %{public}s, password %{public}s, error %@",
                                username.empty() ? "no" : "yes", password.empty() ? "no" : "yes", error);
        });
    SFDevice device;
    device.identifier.bytes.back() = argument == "-fail" ? 2 : 1;
    notificationManager_->tvAutoFillPostIfNeeded(device);
}

void SDAutoFillAgent::testRemote(std::string_view argument) {
    autoFillLog.warning("Testing AutoFill Vexa Remote (%@) not supported on current platform", argument);
}

void SDAutoFillAgent::testService(std::string_view argument) {
    autoFillLog.warning("Testing AutoFill Service (%@)", argument);
    if (!equalIgnoringCase(argument, "-start") && !equalIgnoringCase(argument, "-stop")) return;
    testingService_ = equalIgnoringCase(argument, "-start");
    update();
}

void SDAutoFillAgent::testKeychain(std::string_view argument) {
    autoFillLog.warning("Testing AutoFill keychain (%@)", argument);
    ensureKeychainCleaned();
}

std::string SDAutoFillAgent::state(StateLevel) {
    const auto word = [](bool enabled) { return enabled ? "enabled" : "disabled"; };
    std::string text = "-- SDAutoFillAgent --\n";
    text += formatText("Granting: %s, Requesting: %s, Scanning: %s\n", word(prefGrantingEnabled_),
                       word(prefRequestingEnabled_), word(scanningEnabled_));
    text += formatText("Device Discovery: %@, %ld devices\n", offers_ ? "on" : "off", offers_ ? offers_->count() : 0);
    if (offers_) text += offers_->state();
    text += formatText("Proximity discovery: %@, %ld devices\n", remotes_ ? "on" : "off",
                       remotes_ ? remotes_->devices().size() : 0);
    if (remotes_)
        for (const auto& [identifier, remote] : remotes_->devices()) text += formatText("    %@\n", remote);
    return text + "Requesting service: off\n";
}
