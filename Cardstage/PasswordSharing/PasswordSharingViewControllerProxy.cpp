#include "Cardstage/PasswordSharing/PasswordSharingViewControllerProxy.h"

#include "Cardstage/PasswordSharing/GuestWatch.h"
#include "Cardstage/PasswordSharing/PasswordSharingPages.h"
#include "Cardstage/common/KnownCode.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFPasswordSharingSession.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr std::int64_t statusShareFailed = -6700, statusPeerStoppedAsking = -71166;

struct DisplayName {
    std::string text;
    bool isDevice = false;
};

// Waits for conveyd, for at most 10 s.
DisplayName lookUpDisplayName(const std::string& contactIdentifier, const Uuid& deviceIdentifier) {
    const auto name = std::make_shared<DisplayName>();
    const Semaphore answered;
    const auto queue = Program::current().makeQueue("clientQueue");
    std::optional<SFClient> client;
    queue->sync([&] {
        client.emplace(queue).contacts().displayStringForContactIdentifier(
            contactIdentifier, deviceIdentifier, [name, answered](std::string text, bool isDevice, const Error& error) {
                if (error) passwordSharingLog.error("### Error getting display string: %@", error);
                *name = {error ? "" : std::move(text), isDevice};
                answered.signal();
            });
    });
    const DisplayName found = answered.wait(10s) ? *name : DisplayName();
    queue->sync([&] { client.reset(); });
    if (found.text.empty()) passwordSharingLog.error("### No display name?");
    return found;
}

double secondsSince(std::optional<Instant> then) {
    return then ? toSeconds(Device::current().engine.now() - *then) : 0;
}

bool isSwitchedOn(std::string_view preference) {
    return Prefs_GetInt64(sharingPreferencesDomain, preference).value_or(0);
}

// Shows who asks for which network, and shares its key when the user allows that. It ends the card, or the share, when
// the peer stops asking.
class PasswordSharingViewControllerProxy final : public CSGBaseMainController {
public:
    PasswordSharingViewControllerProxy()
        : CSGBaseMainController({.log = passwordSharingLog,
                                 .logWord = "Proxy",
                                 .pagebook = "PasswordSharing",
                                 .name = "WiFiPasswordSharing",
                                 .testModes = 7}) {}

private:
    enum class ShareState { notStarted = 0, sharing = 1, failed = 3, succeeded = 4 };

    void configure(const PLSRemoteAlertConfigurationContext&) override {
        if (!deviceIdentifier)
            flow.log.error("### Error acquiring device identifier: %@", SFStatusError(kSFStatusNotFound));
        request_.testMode = testMode.number;
        request_.requestSSID = userInfo.get("nw", "");
        if (request_.requestSSID.empty()) flow.log.error("### No request SSID: %@", SFStatusError(kSFStatusNotFound));
        request_.hotspot = userInfo.get("hs", false) || userInfo.get("hs", std::int64_t{0}) != 0 ||
                           request_.testMode == 4 || request_.testMode == 5;
        request_.autoGrant = IsVelmarInternalBuild() && isSwitchedOn("pwsAutoGrant");
        if (request_.autoGrant) flow.log.info("autoGrant enabled: %s -> %s", false, true);
        hotspotPSK_ = takeSecret(userInfo, "psk");
    }

    void viewWillAppear() override {
        const DisplayName name = lookUpDisplayName(userInfo.get("cid", ""), deviceIdentifier.value_or(Uuid()));
        request_.peerDisplayName = name.text;
        request_.displayNameIsDevice = name.isDevice || request_.testMode == 6;
        guest_._deviceDiscoveryEnsureStarted(deviceIdentifier, [this] { _handleDeviceNoLongerNeedsPassword(); });
    }

    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<PasswordSharingStartViewController>(ui::Pagebook::startPage, request_,
                                                           guard([this] { allowed(); }));
    }

    void start() override {
        visibleClock_ = Device::current().engine.now();
        existingPage<PasswordSharingStartViewController>(ui::Pagebook::startPage)->activateTouchDelayTimer();
    }

    void allowed() {
        if (dismissed()) return;
        switch (request_.testMode) {
            case 1:
            case 2:
            case 4: return afterTestDelay(*this, 1s, [this] { showDoneUI(0); });
            case 3:
            case 5: return showDoneUI(statusShareFailed);
            default: return _sessionStart();
        }
    }

    void _sessionStart() {
        SFDevice peer;
        peer.identifier = deviceIdentifier.value_or(Uuid());
        peer.contactIdentifier = userInfo.get("cid", "");
        peer.requestSSID = request_.requestSSID;
        flow.log.info("Start setup with %@", peer.identifier);
        shareState_ = ShareState::sharing;
        clock_ = Device::current().engine.now();

        const auto given = [this](std::string_view key, std::string_view complaint) {
            if (!userInfo.find<std::string>(key)) flow.log.info("%{public}s", complaint);
            return userInfo.get(key, "");
        };
        passwordSession_ = std::make_unique<SFPasswordSharingSession>();
        passwordSession_->hashedEmail = given("eh", "No email hash?");
        passwordSession_->hashedPhone = given("ph", "No phone hash?");
        passwordSession_->deviceName = given("dn", "No device name?");
        passwordSession_->peerDevice = peer;
        passwordSession_->progressHandler = [this](auto event, const auto& info) {
            _sessionHandleProgress(event, info);
        };
        passwordSession_->promptForPINHandler = [this](std::uint32_t flags, std::int32_t throttleSeconds) {
            flow.log.info("Prompt for PIN: 0x%X, %d throttle seconds", flags, throttleSeconds);
            if ((flags & SFPINFlagWrong) || !passPhrase_->answer(throttleSeconds)) endShare(statusShareFailed);
        };
        if (request_.hotspot) {
            if (hotspotPSK_.empty()) flow.log.error("### No PSK for hotspot?");
            passwordSession_->hotspotPSK = std::move(hotspotPSK_);
        }
        passPhrase_.emplace(SFPasswordSharingPassPhrase(), [this](std::string phrase) {
            if (passwordSession_) passwordSession_->tryPIN(std::move(phrase));
        });
        passwordSession_->activate();
        setIdleTimerDisabled(true);
    }

    void _sessionHandleProgress(SFPasswordSharingEvent event, const Dictionary& info) {
        flow.log.info("PasswordSession progress: %s, %@", SFPasswordSharingEventName(event), info);
        if (event == SFPasswordSharingEvent::passwordSent) passwordSent_ = true;
        if (event == SFPasswordSharingEvent::final) endShare(info.contains("eo") ? setupFailureIn(info).code : 0);
    }

    void _handleDeviceNoLongerNeedsPassword() {
        if (shareState_ == ShareState::notStarted) return ensureStoppedWithDismiss(CSGDismissReasonPasswordNotNeeded);
        if (shareState_ != ShareState::sharing || dismissed()) return;
        missingAck_ = passwordSent_;
        if (missingAck_) flow.log.error("### Peer no longer needs password before final ack received");
        endShare(missingAck_ ? 0 : statusPeerStoppedAsking);
    }

    void endShare(std::int64_t status) {
        shareState_ = status == 0 ? ShareState::succeeded : ShareState::failed;
        showDoneUI(status);
    }

    void showDoneUI(std::int64_t status) {
        flow.log.info("Show done UI: %d", status);
        const double seconds = secondsSince(clock_);
        const auto vcDone = pageNamed<PasswordConveyDoneViewController>(
            "doneUI", request_.hotspot, guard([this] { ensureStoppedWithDismiss(CSGDismissReasonUserClosed); }));
        vcDone->duration = isSwitchedOn("pwsShowDuration") ? seconds : -1.0;
        vcDone->setStatus(status);
        passwordSession_ = nullptr;
        show(vcDone);
        setIdleTimerDisabled(false);

        Dictionary record{{"durationMS", metrics::milliseconds<std::int64_t>(seconds)},
                          {"errorCode", status},
                          {"isHotspot", request_.hotspot},
                          {"missingAck", missingAck_}};
        SFMetricsLog("com.velmar.sharing.PasswordConveyDone", record);
        record.merge({{"_cat", "PasswordSharing"}, {"_op", "Done"}});
        SFDashboardLogJSON(record);
    }

    void _handleHomeButtonPressed() override { ensureStoppedWithDismiss(CSGDismissReasonHomeButton); }

    void ensureStoppedWithDismiss(CSGDismissReason reason) {
        stop();
        releasePages();
        dismiss(reason);
    }

    // No key leaves while the card does.
    void willDismiss(CSGDismissReason reason) override {
        flow.log.info("Dismissing UI. Reason: %d", reason);
        passwordSession_ = nullptr;
        SFMetricsLog("com.velmar.sharing.PasswordConveyDismiss",
                     {{"actionType", static_cast<int>(reason)},
                      {"shareState", static_cast<int>(shareState_)},
                      {"durationMS", metrics::milliseconds<std::int64_t>(secondsSince(visibleClock_))}});
    }

    void stop() override {
        flow.log.info("Ensuring stopped.");
        guest_.stop();
    }

    PasswordRequest request_;
    SecureBytes hotspotPSK_;
    GuestWatch guest_;
    std::unique_ptr<SFPasswordSharingSession> passwordSession_;
    std::optional<KnownCode> passPhrase_;
    ShareState shareState_ = ShareState::notStarted;
    bool passwordSent_ = false, missingAck_ = false;
    std::optional<Instant> clock_, visibleClock_;  // of the share, and of the card
};

}  // namespace

ui::CardClasses passwordSharingCards() {
    return {ui::CardClasses::row<PasswordSharingViewControllerProxy>("PasswordSharingViewControllerProxy")};
}
