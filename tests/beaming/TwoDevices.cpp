#include "tests/beaming/TwoDevices.h"

#include <algorithm>

#include "Daemon/Features.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket/support/CurrentPeers.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/apps/SystemWorkspace.h"
#include "platform/launch/LauncherClient.h"
#include "platform/mounts/MemoryMountTable.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/power/PowerAssertions.h"
#include "platform/progress/Progress.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/UserFolders.h"
#include "vuvidir/OperationKeys.h"

namespace fs = std::filesystem;

namespace {

// Starts no web browser.
class NotingWorkspace final : public SystemWorkspace {
public:
    explicit NotingWorkspace(std::shared_ptr<std::vector<std::string>> opened) : opened_(std::move(opened)) {}

    void openURLWithOptions(const std::string& url, OpenOptions options, std::function<void(Error)> done) override {
        if (options.sensitive == Sensitive::no) opened_->push_back(url);
        Program::current().mainQueue->async(std::bind_front(done, Error{}));
    }

private:
    const std::shared_ptr<std::vector<std::string>> opened_;
};

testArchives::Tree treeIfAny(const Path& folder) {
    return exists(folder) ? testArchives::readTree(folder) : testArchives::Tree();
}

// The monitor announces a transaction only when no other is open.
bool hasBeamingTransaction() {
    bool isOnlyOne = false;
    const Subscription observer = NotificationCenter::current()->observe(
        kStatusLegacyModeSettableChanged, [&](const Notification&) { isOnlyOne = true; });
    SDStatusMonitor::sharedMonitor()->flicketTransactionBegin();
    SDStatusMonitor::sharedMonitor()->flicketTransactionEnd();
    return !isOnlyOne;
}

int launcherTransactions() {
    return std::static_pointer_cast<launch::LauncherClient>(Program::current().find<kondu::LauncherLine>())
        ->openTransactions();
}

std::vector<std::string> openFiles() {
    std::vector<std::string> paths;
    std::error_code closedMeanwhile;
    for (const auto& entry : fs::directory_iterator("/proc/self/fd"))
        paths.push_back(read_symlink(entry, closedMeanwhile));
    return paths;
}

}  // namespace

BeamingDevice::BeamingDevice(TwoDevices& both, const std::string& name) : device(both.world.addDevice(name)) {
    device.setFact(facts::deviceName, name);
    device.setPreference("AlternateService", false);
    if (both.profile == TwoDevices::Profile::computer)
        for (const auto key : {"DisableZPLK", "EnableDemoMode"}) device.setPreference(key, true);
    device.publishInEachProgram<Network>(both.network.host(name));
    device.publishInEachProgram<ServiceDiscovery>(both.discovery.host(name));
    device.publishInEachProgram<MountTable>(std::make_shared<MemoryMountTable>());
    device.publishInEachProgram<Ether>(both.ether.entrance());
    device.publishInEachProgram<Workspace>(std::make_shared<NotingWorkspace>(openedLinks_));
}

void BeamingDevice::saveContact(const Contact& contact, ContactStore::Blocked blocked) {
    device.run([&] { *ContactStore().save(contact, blocked); });
}

void BeamingDevice::start(std::string_view discoverableMode) {
    device.setPreference(daemonDefaultsDomain, kSFOperationDiscoverableModeKey, discoverableMode);
    daemon_ = &installConveyd(device, allFeatures());
    device.world.settle();
    idleTransactions_ = daemon_->run(launcherTransactions);
}

Items BeamingDevice::arrived() const {
    Items items{treeIfAny(downloads_), *openedLinks_};
    std::erase_if(items.files, [](const auto& file) { return file.first.starts_with(transfersFolderName); });
    return items;
}

std::vector<std::string> BeamingDevice::stillHeld() const {
    std::vector<std::string> held;
    const auto note = [&](bool isHeld, const std::string& what) {
        if (isHeld) held.push_back(what + " on " + device.name);
    };
    const Semaphore queueRuns(device.world.engine);
    daemon_->run([&] {
        note(!PowerAssertions::current()->held().empty(), "a power assertion");
        note(hasBeamingTransaction(), "a beaming transaction");
        note(launcherTransactions() != idleTransactions_, "a transaction with the launcher");
        note(copyCurrentPeerInfo().has_value(), "a peer record");
        note(!Progress::allPublished().empty(), "a published progress");
        flicketQueue()->async([queueRuns] { queueRuns.signal(); });
    });
    note(!queueRuns.wait(0s), "a suspension of the beaming queue");

    const Path temporary = device.device.runFolder() / "tmp";
    for (const Path& folder : {downloads_ / transfersFolderName, temporary})
        for (const auto& [name, content] : treeIfAny(folder)) note(true, folder.filename() / name);
    for (const std::string& path : openFiles())
        for (const Path& folder : {documents, downloads_, temporary})
            note(path.starts_with(folder.native()), "a descriptor of " + path);
    return held;
}
