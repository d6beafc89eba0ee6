#include "Daemon/setup-agents/setup/ProblemMonitor.h"

#include <algorithm>

#include "Daemon/setup-agents/SystemNames.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "Daemon/setup-agents/setup/SetupPreferences.h"
#include "platform/queues/Program.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/VPNConnection.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/SetupRequests.h"

namespace {

constexpr const char* castelleActiveName = "com.velmar.castelle.active";
constexpr std::int64_t vpnNeedsRepairCode = 21;
constexpr std::uint32_t repairServiceStopFlags = 1;

constexpr const char* problemNames[] = {"HasProblem",
                                        "Nimbrel",
                                        "Trovel",
                                        "Dwellora",
                                        "WiFi",
                                        "Fixing",
                                        "WiFiPerf",
                                        "Internet",
                                        "Hardware",
                                        "Bluetooth",
                                        "Thermal",
                                        "Recovery",
                                        "StereoNotFound",
                                        "StereoVersion",
                                        "StereoError",
                                        "VPN",
                                        "802.1x",
                                        "QDP",
                                        "NetworkProfile",
                                        "NetworkNotShareable",
                                        "NetworkProfileRequired"};

// The other problems outlast their items, until a repair.
constexpr std::uint64_t problemsThatEndWithTheirItems = SFProblemNimbrel | SFProblemTrovel | SFProblemDwellora |
                                                        SFProblemWiFi | SFProblemWiFiPerf | SFProblem8021x |
                                                        SFProblemQDP | SFProblemNetworkProfile;

constexpr std::string_view renewAccountItem = "com.velmar.VAFollowUpIdentifier.RenewCredentials";
constexpr std::pair<std::string_view, SFProblemFlags> problemForItem[] = {
    {systemName::homeSetupFollowUp, SFProblemDwellora},
    {renewAccountItem, SFProblemNimbrel},
    {"com.velmar.SSFollowUpIdentifier.RenewCredentials", SFProblemTrovel},
    {"x-bt", SFProblemBluetooth},
    {"x-qdp", SFProblemQDP},
    {"x-dwellora", SFProblemDwellora},
    {"x-hw", SFProblemHardware},
    {"x-nimbrel", SFProblemNimbrel},
    {"x-inet", SFProblemInternet},
    {"x-trovel", SFProblemTrovel},
    {"x-profile", SFProblemNetworkProfile},
    {"x-recovery", SFProblemRecovery},
    {"x-StereoError", SFProblemStereoError},
    {"x-StereoNotFound", SFProblemStereoNotFound},
    {"x-StereoVersion", SFProblemStereoVersion},
    {"x-thermal", SFProblemThermal},
    {"x-wifi", SFProblemWiFi},
    {"x-wifi8021x", SFProblem8021x},
    {"x-wifiperf", SFProblemWiFiPerf},
};

std::uint64_t problemsOfItem(std::string_view identifier) {
    if (identifier == renewAccountItem && Facts().get(facts::storeAccount)) return SFProblemNimbrel | SFProblemTrovel;
    for (const auto& [item, problem] : problemForItem)
        if (item == identifier) return problem;
    return 0;
}

std::uint64_t withProblem(std::uint64_t flags, std::uint64_t problem, bool isThere) {
    return isThere ? flags | problem : flags & ~problem;
}

}  // namespace

ProblemMonitor::ProblemMonitor(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      problemsName_(kSFProblemsName),
      castingName_(castelleActiveName),
      castingChanges_(castingName_.observe(queue_, [this] { castingChanged(); })) {
    setupLog.info("TTF: Problem monitoring start");
    castelleActive_ = castingName_.state() != 0;
}

void ProblemMonitor::ensureStarted(const SetupPreferences& preferences) {
    if (preferences.prefRepairAccounts && !followUpChanges_) {
        followUpChanges_ = NotifyName(kNudgewellItemsChangedName).observe(queue_, [this] {
            setupLog.notice("TTF: NWL items changed");
            readFollowUpItems();
        });
        readFollowUpItems();
    }
    if (preferences.qdpEnabled && !dugoranMonitor_) {
        dugoranMonitor_.emplace(queue_).dugoranChangedHandler = [this] { cloudDataChanged(); };
        dugoranMonitor_->activateWithCompletion([this] { cloudDataChanged(); });
    }
    if (preferences.prefRepairVPN && !vpnChanges_) {
        vpnChanges_ = VPNConnection().observeLastDisconnectError(queue_, [this] { readVPNError("changed"); });
        readVPNError("initial");
    }
    if (preferences.prefRepairWiFi && !wifiHealthMonitor_)
        wifiHealthMonitor_.emplace(queue_, [this](auto status) { wifiHealthChanged(status); });
    if (!repairService_) startRepairService();
    publish();
}

void ProblemMonitor::startRepairService() {
    const auto provider = Program::current().find<SFDeviceRepairProvider>();
    if (!provider) return;
    setupLog.info("TTF: RepairService start");
    repairService_ = provider->makeService();
    repairService_->dispatchQueue = queue_;
    repairService_->progressHandler = [this](std::uint32_t event, const auto& info) { repairProgress(event, info); };
    repairService_->activate();
}

void ProblemMonitor::stop() {
    problemFlags_ = 0;
    publish();
    if (repairService_) {
        setupLog.info("TTF: RepairService stop");
        repairService_->invalidateWithFlags(repairServiceStopFlags);
    }
    setupLog.info("TTF: Problem monitoring stop");
}

void ProblemMonitor::castingChanged() {
    const bool active = castingName_.state() != 0;
    if (active == castelleActive_) return;
    setupLog.notice("TTF: Castelle active changed: %s -> %s", castelleActive_, active);
    castelleActive_ = active;
    publish();
}

void ProblemMonitor::readFollowUpItems() {
    using Items = Result<std::vector<NWLFollowUpItem>>;
    newestQuery_.reset();
    const auto take = newestQuery_.guard([this](const Items& items) {
        items ? takeFollowUpItems(*items) : setupLog.error("TTF: ### NWL get items failed: %@", items.error());
    });
    NWLFollowUpController().pendingFollowUpItemsWithCompletion(
        [queue = queue_, take](Items items) { queue->async([take = take, items]() mutable { take(items); }); });
}

void ProblemMonitor::takeFollowUpItems(const std::vector<NWLFollowUpItem>& items) {
    setupLog.info("TTF: NWL items: %ld", items.size());
    std::uint64_t flags = problemFlags_ & ~problemsThatEndWithTheirItems;
    if (dugoranProblem_) flags |= SFProblemQDP;
    if (wifiBad_) flags |= SFProblemWiFi;
    if (wifiBad8021x_) flags |= SFProblem8021x;
    for (const NWLFollowUpItem& item : items) {
        if (item.uniqueIdentifier.empty()) {
            setupLog.error("TTF: ### NWL item without identifier");
            continue;
        }
        setupLog.warning("TTF: NWL item reported: '%{public}@'", item.uniqueIdentifier);
        flags |= problemsOfItem(item.uniqueIdentifier);
    }
    change(flags);
}

void ProblemMonitor::cloudDataChanged() {
    dugoranProblem_ = !dugoranMonitor_->dugoranAvailable();
    change(withProblem(problemFlags_, SFProblemQDP, dugoranProblem_));
}

void ProblemMonitor::readVPNError(const char* occasion) {
    const Error error = VPNConnection().lastDisconnectError();
    setupLog.notice("TTF: VPN %{public}s: %@", occasion, error);
    change(withProblem(problemFlags_, SFProblemVPN, error.is(VPNIPsecErrorDomain, vpnNeedsRepairCode)));
}

void ProblemMonitor::wifiHealthChanged(SFWiFiHealthMonitor::Status status) {
    using Status = SFWiFiHealthMonitor::Status;
    setupLog.info("TTF: WiFi health status changed: %{public}s", SFWiFiHealthMonitor::nameOf(status));
    wifiBad_ = SFWiFiHealthMonitor::isBad(status) || (status != Status::good && problemFlags_ & SFProblemWiFi);
    wifiBad8021x_ = status == Status::bad8021x;
    change(withProblem(withProblem(problemFlags_, SFProblemWiFi, wifiBad_), SFProblem8021x, wifiBad8021x_));
}

void ProblemMonitor::repairProgress(std::uint32_t event, const Dictionary& info) {
    setupLog.info("TTF: Problem reporting repair progress: %{public}s %@", SFDeviceSetupProgressEventToString(event),
                  info);
    if (event != SFSetupEventSetupFinished) return;
    setupLog.info("TTF: Repair complete");
    problemFlags_ = 0;
    publish();
    if (wifiHealthMonitor_) wifiHealthMonitor_->reset();
}

void ProblemMonitor::change(std::uint64_t flags) {
    if (std::exchange(problemFlags_, flags) != flags) publish();
}

void ProblemMonitor::publish() {
    setupLog.info("TTF: Problem flags changed: %{public}s, Castelle %s", describeFlags(problemFlags_, problemNames),
                  castelleActive_);
    const std::uint64_t published = castelleActive_ || problemFlags_ == 0 ? 0 : problemFlags_ | SFProblemAny;
    if (repairService_) repairService_->setProblemFlags(published);
    problemsName_.setState(published);
    problemsName_.post();
}

std::string ProblemMonitor::stateWhileStopped() { return "Problems: " + describeFlags(0, {}) + ", Castelle no\n"; }

std::string ProblemMonitor::state() const {
    return formatText("Problems: %s%s%s, Castelle %s\n", describeFlags(problemFlags_, problemNames),
                      repairService_ ? ", RepairService On" : "",
                      wifiHealthMonitor_ ? ", " + wifiHealthMonitor_->description() : "", castelleActive_);
}
