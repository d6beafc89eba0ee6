#include "Daemon/setup-agents/setup/SetupCards.h"

#include <algorithm>

#include "Daemon/setup-agents/setup/PasswordOffer.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "platform/apps/Workspace.h"
#include "platform/queues/Device.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFUtilities.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

Dictionary baseUserInfo(const SFDevice& device, const Uuid& session) {
    return {{"colorCode", device.bleDevice.advertisementFields.get(adField::colour, std::uint8_t{0})},
            {"deviceActionType", static_cast<std::uint8_t>(device.deviceActionType)},
            {"deviceIdentifier", device.identifier.text()},
            {"name", device.name},
            {"osVersion", static_cast<std::uint8_t>(device.osVersion)},
            {"rssi", device.bleDevice.smoothedRSSI},
            {"sessionUUID", session.text()},
            {"triggerSecs", toSeconds(timeSinceFound(device))}};
}

Error logStartFailure(const SetupCard& card, Error error) {
    setupLog.error("%{public}s: ### Start UI failed: %{public}@", card.label, error);
    return error;
}

bool isFrontmost(std::string_view app, const std::vector<ApplicationInfo>& all) {
    return std::ranges::any_of(all, [&](const ApplicationInfo& info) {
        return info.bundleIdentifier == app && info.state == ApplicationInfo::State::frontmost;
    });
}

}  // namespace

Duration timeSinceFound(const SFDevice& device) {
    const Instant found = device.bleDevice.foundTicks;
    return found == Instant() ? Duration() : Device::current().engine.now() - found;
}

SetupCards::SetupCards(std::shared_ptr<Queue> queue) : queue_(std::move(queue)), slot_(queue_, setupLog, {"UI", "UI"}) {
    slot_.ended = [this](const Error&) { openWaitingURL(); };
}

SFDevice SetupCards::freshDevice() { return {.identifier = Device::current().random.uuid()}; }

Error SetupCards::start(const SetupCard& card, const SFDevice& device, Dictionary extraInfo,
                        std::optional<Endpoint> endpoint) {
    queue_->assertCurrent();
    if (card.unlessApps.empty()) return raise(card, device, extraInfo, endpoint);
    unlessFrontmost(card, [=, this] { raise(card, device, extraInfo, endpoint); });
    return {};
}

void SetupCards::unlessFrontmost(const SetupCard& card, Task start) {
    setupLog.info(
        "%{public}s: Checking if apps are frontmost: %{public}@", card.label,
        SFCompactStringFromCollection(std::vector<std::string>(card.unlessApps.begin(), card.unlessApps.end())));
    const auto check = frontmostChecks_.emplace(frontmostChecks_.end(), queue_);
    check->applications([this, card, check, start = std::move(start)](const std::vector<ApplicationInfo>& all) {
        queue_->async(lifetime_.guard([this, check] { frontmostChecks_.erase(check); }));
        for (const std::string_view app : card.unlessApps) {
            const bool inFront = isFrontmost(app, all);
            setupLog.debug("%{public}s: Frontmost state of %{public}s: %s", card.label, app, inFront);
            if (inFront) return setupLog.info("%{public}s: Suppressing UI while app is frontmost", card.label);
        }
        start();
    });
}

Error SetupCards::raise(const SetupCard& card, const SFDevice& device, const Dictionary& extraInfo,
                        std::optional<Endpoint> endpoint) {
    if (device.identifier == Uuid()) {
        setupLog.error("%{public}s: ### No device identifier for %@", card.label, device);
        return logStartFailure(card, statusError(kSFStatusMissingValue, "No device identifier"));
    }
    if (card.allowedBy && !Facts().get(*card.allowedBy))
        return logStartFailure(card, statusError(kSFStatusUnsupported, "Management does not allow it"));
    const Uuid session = Device::current().random.uuid();
    Dictionary userInfo = baseUserInfo(device, session);
    userInfo.merge(extraInfo);
    if (const Error error = slot_.start(card.mainController, {std::move(userInfo), endpoint}).error()) {
        openWaitingURL();
        return logStartFailure(card, error);
    }
    prohibition_.cancel();
    if (const auto* allowedBy = card.allowedBy)
        prohibition_ = Facts().observe(*allowedBy, queue_, [=, this] { takeDownIfForbidden(*allowedBy); });
    setupLog.warning("%{public}s: StartRemoteAlert SID %{public}@, RSSI %ld", card.label, session,
                     device.bleDevice.smoothedRSSI);
    return {};
}

void SetupCards::takeDownIfForbidden(const Fact<bool>& allowedBy) {
    if (!slot_.showing() || Facts().get(allowedBy)) return;
    setupLog.warning("The card goes: it is no longer allowed");
    slot_.invalidate();
    openWaitingURL();
}

Error SetupCards::uiStartSetupQuolm(const SFDevice& device, AutoStart autoStart) {
    return start(setupCard::phoneSetup, device,
                 {{"autoStart", autoStart == AutoStart::yes},
                  {"deviceClassCode", static_cast<std::uint8_t>(device.deviceClassCode)},
                  {"deviceModelCode", static_cast<std::uint8_t>(device.deviceModelCode)}});
}

Error SetupCards::uiStartRepair(const SFDevice& device, std::uint32_t flags) {
    return start(setupCard::repair, device, {{"repairFlags", flags}});
}

Error SetupCards::uiStartSetupWatch(const SFDevice& device) {
    return start(setupCard::watchSetup, device, {{"advertisingName", device.name.empty() ? "WATCH001" : device.name}});
}

Error SetupCards::uiStartWiFiPasswordSharing(const SFDevice& device) {
    return start(setupCard::wifiPassword, device, TRY(passwordCardInfo(device)));
}

Error SetupCards::uiStartDwelloraDeviceDetectedWithURL(const std::string& url) {
    if (url.empty()) return SFStatusError(kSFStatusParameter);
    return start(setupCard::homeAccessory, freshDevice(), {{"urlStr", url}});
}

void SetupCards::openSetupURL(std::string url) {
    queue_->assertCurrent();
    setupURL_ = std::move(url);
    if (slot_.showing()) return setupLog.info("Deferring open setup URL until setup UI dismisses: %@", *setupURL_);
    openWaitingURL();
}

void SetupCards::openWaitingURL() {
    if (!setupURL_) return;
    SFMainQueue()->async([url = *std::exchange(setupURL_, std::nullopt)] {
        Workspace::current()->openURL(url, Workspace::Sensitive::yes, [url](const Error& error) {
            if (error) return setupLog.error("### Open setup URL failed: %@, %@", url, error);
            setupLog.info("Opened setup URL: %@", url);
        });
    });
}

void SetupCards::stop() {
    lifetime_.reset();
    frontmostChecks_.clear();
    slot_.invalidate();
    setupURL_.reset();
}
