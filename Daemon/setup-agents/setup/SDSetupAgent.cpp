#include "Daemon/setup-agents/setup/SDSetupAgent.h"

#include "Daemon/core/ClientRequestsAccount.h"
#include "Daemon/setup-agents/setup/PINPairServer.h"
#include "Daemon/setup-agents/setup/ProblemMonitor.h"
#include "Daemon/setup-agents/setup/SetupCards.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "Daemon/setup-agents/setup/SetupPreferences.h"
#include "Daemon/setup-agents/setup/SetupTriggers.h"
#include "Daemon/setup-agents/setup/SilentRepair.h"
#include "Daemon/setup-agents/setup/WatchScanner.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFVelmarIDRecords.h"
#include "vuvidir/SetupNames.h"

namespace {

constexpr std::uint32_t speakerSetupAfterWiFi = 100;
constexpr std::string_view alreadyActiveText = "Prox UI Already Active";
constexpr const char* passwordSharingObstacles[] = {"Unknown",      "Bluetooth", "Certificate",  "ValidationRecord",
                                                    "NotSupported", "VelmarID",  "ManagedConfig"};

// Whether to scan: from when the screen comes on until it goes off, or until the time for that period is over.
class ScanPeriod {
public:
    ScanPeriod(std::shared_ptr<Queue> queue, Task timeIsOver)
        : timer_(std::move(queue), [this, timeIsOver = std::move(timeIsOver)] {
              setupLog.info("Scan stop timer fired");
              shouldScan_ = false;
              timeIsOver();
          }) {}

    bool shouldScan(bool screenOn, int scanSeconds) {
        if (screenOn == scanEligible_) return shouldScan_;
        setupLog.info("ScanEligible: %s -> %s", scanEligible_, screenOn);
        shouldScan_ = scanEligible_ = screenOn;
        timer_.cancel();
        if (screenOn && scanSeconds > 0) {
            setupLog.info("Start scan timer for %d seconds", scanSeconds);
            timer_.arm(scanSeconds * 1s);
        }
        return shouldScan_;
    }

    bool isTimed() const { return timer_.armed(); }

private:
    bool scanEligible_ = false, shouldScan_ = false;
    Timer timer_;
};

std::string hashLines(const char* title, const std::vector<std::string>& hashes) {
    std::string text;
    for (const std::string& hash : hashes)
        if (!hash.empty()) text += "    " + hash + "\n";
    return text.empty() ? text : title + text;
}

std::vector<std::string> hexHashesIn(const std::optional<std::string>& combinedHash) {
    std::vector<std::string> hashes = split(combinedHash.value_or(""), ',');
    for (std::string& hash : hashes) hash = toHex(fromBase64(hash).value_or(Bytes()));
    return hashes;
}

std::string accountHashLines() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto accounts = Program::current().find<AccountRequestProvider>();
    const auto account = accounts ? unarchive<SFVelmarIDAccount>(accounts->myAccount()) : std::nullopt;
    const auto record = (account ? account->validationRecord : std::nullopt).value_or(SFVelmarIDValidationRecord());
    return hashLines("Status Monitor Phone Hashes:\n", hexHashesIn(monitor->myVelmarIDPhoneHash())) +
           hashLines("Validation Record Phone Hashes:\n", record.validatedPhoneHashes) +
           hashLines("Status Monitor Email Hashes:\n", hexHashesIn(monitor->myVelmarIDEmailHash())) +
           hashLines("Validation Record Email Hashes:\n", record.validatedEmailHashes);
}

}  // namespace

struct SDSetupAgent::Parts {
    // What runs while the preference "saClientEnabled" is on.
    struct Client {
        explicit Client(Parts& agent);

        ScanPeriod period;
        SetupTriggers triggers;
        Subscription screenChanges, lockChanges;
    };

    explicit Parts(std::shared_ptr<Queue> queue) : queue(std::move(queue)) {}

    void update();
    void ensureClientStarted();
    void ensureClientStopped();
    void stopScanning(const char* reason);

    const std::shared_ptr<Queue> queue;
    const std::shared_ptr<SDStatusMonitor> statusMonitor = SDStatusMonitor::sharedMonitor();
    SetupPreferences preferences;
    bool preventRepair = false;

    SetupCards cards{queue};
    SilentRepair silentRepair{queue, [this] { client->triggers.rearm(SFDeviceActionRepair); }};
    WatchScanner watches{queue, preferences, cards};
    std::optional<Client> client;
    PINPairServer pinPairServer{queue};
    std::optional<ProblemMonitor> problems;
    Subscription profileChanges;
};

SDSetupAgent::Parts::Client::Client(Parts& agent)
    : period(agent.queue, [&agent] { agent.update(); }),
      triggers(agent.queue, agent.preferences, agent.cards, agent.silentRepair) {
    const auto center = NotificationCenter::current();
    screenChanges = center->observeOn(agent.queue, kStatusScreenStateChanged, [&agent](const Notification&) {
        setupLog.info("Screen state changed to %{public}s", agent.statusMonitor->screenOn() ? "on" : "off");
        agent.update();
    });
    lockChanges = center->observeOn(agent.queue, kStatusUILockStatusChanged, [&agent](const Notification&) {
        setupLog.info("UI lock status changed to %{public}s",
                      agent.statusMonitor->deviceUIUnlocked() ? "unlocked" : "locked");
        agent.update();
    });
}

void SDSetupAgent::Parts::update() {
    queue->assertCurrent();
    preferences.clientEnabled ? ensureClientStarted() : ensureClientStopped();
    preferences.serverEnabled ? pinPairServer.ensureServerStarted() : pinPairServer.ensureServerStopped();
    if (preferences.repairEnabled && !preventRepair) {
        (problems ? *problems : problems.emplace(queue)).ensureStarted(preferences);
    } else if (problems) {
        problems->stop();
        problems.reset();
    }
}

void SDSetupAgent::Parts::ensureClientStarted() {
    if (!client) client.emplace(*this);
    if (!client->period.shouldScan(statusMonitor->screenOn(), preferences.scanSeconds))
        return stopScanning("shouldn't scan");
    client->triggers.startDiscovery();
    preferences.cuffinSetupEnabled ? watches.start() : watches.stop("disabled");
}

void SDSetupAgent::Parts::ensureClientStopped() {
    if (!client) return;
    stopScanning("stopped");
    cards.stop();
    silentRepair.stop();
    client.reset();
}

void SDSetupAgent::Parts::stopScanning(const char* reason) {
    client->triggers.stopDiscovery(reason);
    watches.stop(reason);
}

std::shared_ptr<SDSetupAgent> SDSetupAgent::sharedSetupAgent() { return Program::current().shared<SDSetupAgent>(); }

SDSetupAgent::SDSetupAgent() = default;
SDSetupAgent::~SDSetupAgent() = default;

void SDSetupAgent::activate(const std::shared_ptr<Queue>& queue) {
    setupLog.info("Activate");
    parts_ = std::make_unique<Parts>(queue);
    parts_->profileChanges = NotifyName(profileListChangedName).observe(queue, [this] {
        setupLog.notice("Profiles changed");
        prefsChanged();
    });
    prefsChanged();
}

void SDSetupAgent::prefsChanged() {
    parts_->preferences.read();
    parts_->update();
}

void SDSetupAgent::invalidate() {
    setupLog.info("Invalidate");
    parts_.reset();
}

void SDSetupAgent::setPreventRepair(bool prevent) {
    if (!parts_ || parts_->preventRepair == prevent) return;
    setupLog.info("Prevent repair changed: %s -> %s", parts_->preventRepair, prevent);
    parts_->preventRepair = prevent;
    parts_->update();
}

bool SDSetupAgent::uiShowing() const { return parts_->cards.showing(); }

SetupCards& SDSetupAgent::cards() { return parts_->cards; }

void SDSetupAgent::openSetupURL(std::string url, Done completion) {
    cards().openSetupURL(std::move(url));
    completion({});
}

void SDSetupAgent::reenableProxCardType(std::uint32_t actionType, Done completion) {
    std::optional<Parts::Client>& client = parts_->client;
    switch (actionType) {
        case SFDeviceActionWatchSetup: parts_->watches.rearm(); [[fallthrough]];
        case SFDeviceActionTVBSetup:
        case SFDeviceActionTVBPair:
        case SFDeviceActionQuolmSetup:
        case SFDeviceActionRepair:
        case SFDeviceActionR417Setup:
        case SFDeviceActionQRASetup:
            if (client) client->triggers.rearm(actionType);
            setupLog.info("Re-enabled prox card type %{public}s", SFDeviceActionTypeToString(actionType));
            break;
        case speakerSetupAfterWiFi:
            setupLog.info("Re-enable R417Setup after WiFi Connects");
            if (client) client->triggers.resetAfterWiFiConnects();
            break;
        default:
            setupLog.error("Ignored re-enable of unsupported prox card type %{public}s",
                           SFDeviceActionTypeToString(actionType));
    }
    completion({});
}

void SDSetupAgent::repairDevice(SFDevice device, std::uint32_t flags, Done completion) {
    completion(cards().uiStartRepair(device, flags));
}

void SDSetupAgent::setupDevice(SFDevice device, std::optional<Uuid>, Done completion) {
    completion(cards().start(setupCard::speakerSetup, device));
}

void SDSetupAgent::retriggerProximitySetup(Done completion) {
    const SFDevice* device = parts_->client ? parts_->client->triggers.deviceToRetrigger() : nullptr;
    if (!device) {
        setupLog.fault("### Re-trigger failed: no triggered devices");
        return completion(SFStatusError(kSFStatusNotFound));
    }
    setupLog.warning("Re-triggering setup UI for %@", *device);
    completion(cards().uiStartSetupQuolm(*device, SetupCards::AutoStart::yes));
}

Error SDSetupAgent::refusalWhileShowing(const char* card, std::string_view text) const {
    if (!uiShowing()) return {};
    setupLog.error("### Ignoring %{public}s UI when already showing UI", card);
    return statusError(kSFStatusInUse, std::string(text));
}

void SDSetupAgent::showDevicePickerWithInfo(Dictionary info, Done completion) {
    if (const Error refusal = refusalWhileShowing("Device Picker", alreadyActiveText)) return completion(refusal);
    setupLog.warning("Start Device Picker UI");
    completion(cards().start(setupCard::devicePicker, SetupCards::freshDevice(), std::move(info)));
}

void SDSetupAgent::triggerDwelloraDeviceDetectedWithURL(std::string url, Done completion) {
    if (const Error refusal = refusalWhileShowing("Dwellora Device Detected", SFErrorText(kSFStatusInUse)))
        return completion(refusal);
    setupLog.warning("Triggering Dwellora Device Detected UI: '%@'", url);
    completion(cards().uiStartDwelloraDeviceDetectedWithURL(url));
}

void SDSetupAgent::nfcTagReaderUIActivateWithEndpoint(std::optional<Endpoint> endpoint, Dictionary params,
                                                      Done completion) {
    if (const Error refusal = refusalWhileShowing("NFC Tag Reader", alreadyActiveText)) return completion(refusal);
    setupLog.warning("Start NFC Tag Reader UI");
    completion(cards().start(setupCard::tagReader, SetupCards::freshDevice(), std::move(params), endpoint));
}

std::string SDSetupAgent::descriptionWithLevel(int level) const {
    const SetupPreferences& preferences = parts_->preferences;
    const std::optional<Parts::Client>& client = parts_->client;
    std::string text = "-- SDSetupAgent --\n";
    text += formatText("Discovery: %s\n", client ? client->triggers.summary() : "off, 0 needSetup, 0 triggered");
    if (preferences.scanSeconds > 0)
        text += formatText("ScanTimer: %s, %d seconds\n", client && client->period.isTimed() ? "on" : "off",
                           preferences.scanSeconds);
    if (uiShowing()) text += "Client UI Active: yes\n";
    if (client) text += client->triggers.deviceLines();
    text += parts_->pinPairServer.state();
    if (preferences.repairEnabled)
        text += parts_->problems ? parts_->problems->state() : ProblemMonitor::stateWhileStopped();
    text += parts_->silentRepair.state() + parts_->watches.state();
    text +=
        formatText("Wi-Fi Password Vuvidir: granting %s, requesting availability: %s\n",
                   preferences.pwsGrantingEnabled ? "enabled" : "disabled",
                   describeFlags(parts_->statusMonitor->wifiPasswordSharingAvailability(), passwordSharingObstacles));
    return level <= logLevel::verbose ? text + accountHashLines() : text;
}
