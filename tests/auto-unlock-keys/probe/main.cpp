// keys-probe stir WATCH_ID: on a computer, in conveyd's place, uses keys, transport and directory from several threads
// at once until its input ends. Ends with status 0 when each of them has gone on to the last.
#include <unistd.h>

#include <cstdio>

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/SoftServices.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"

namespace {

constexpr int roundsMin = 20;

void say(const std::string& line) {
    std::puts(line.c_str());
    std::fflush(stdout);
}

struct Stirrer final : SDAutoUnlockTransportClient, std::enable_shared_from_this<Stirrer> {
    explicit Stirrer(std::string watchID) : watchID(std::move(watchID)) {}

    void transportDidChangeDevices() override {
        if (const auto record = directory->autoUnlockDeviceForDeviceID(watchID))
            say("version " + std::to_string(record->majorOSVersion));
    }

    std::vector<Task> chores() {
        const Uuid bluetoothID = transport->bluetoothIDForQDNID(watchID).value();
        return {
            [this] {
                directory->autoUnlockEligibleDevices();
                directory->enabledAutoUnlockDevicesUsingCache(AutoUnlockDirectory::Cached::yes);
            },
            [this] {
                directory->updateApproveBluetoothIDs();
                directory->approveBluetoothIDs();
                directory->watches.watchSeenRecently();
            },
            [this] {
                CHECK(keys->secrets.storeRangingKey(Bytes(32, 1), watchID));
                keys->secrets.deleteRangingKeyForDeviceID(watchID);
            },
            [this, bluetoothID] {
                if (const auto sealed = envelope::encrypted({}, watchID, *keys))
                    (void)envelope::readFromBLE(sealed->data(), bluetoothID, *keys);
            },
            [this] {
                keys->ltks.resignRemoteLTKForDeviceID(watchID);
                keys->pairings.setCompanionID("phone", watchID);
                keys->state();
            },
        };
    }

    void run() {
        transport->setPrimaryClient(weak_from_this());
        keys->start();
        while (!transport->bluetoothIDForQDNID(watchID)) Semaphore().wait(50ms);
        CHECK(unlockKeychain::storeLongTermKey(unlockKeychain::newLTKInfo(*SDVKXGenerateLocalLTK(2), {}), watchID,
                                               "Watch"));

        const Semaphore ended;
        const std::vector<Task> all = chores();
        for (const Task& chore : all)
            Program::current().background([this, chore, ended] {
                for (int round = 0; round < roundsMin || !stopping; ++round) {
                    chore();
                    Semaphore().wait(1ms);
                }
                ended.signal();
            });
        say("stirring");

        for (char ignored; ::read(STDIN_FILENO, &ignored, 1) > 0;) {
        }
        stopping = true;
        for (std::size_t count = 0; count < all.size(); ++count) ended.wait();
        Program::current().exit(keys->ltks.ltkExistsForKeyDevice(watchID) ? 0 : 1);
    }

    const std::string watchID;
    const std::shared_ptr<SDAutoUnlockTransport> transport = SDAutoUnlockTransport::sharedTransport();
    const std::shared_ptr<SDAutoUnlockVKXManager> keys = SDAutoUnlockVKXManager::sharedManager();
    const std::shared_ptr<AutoUnlockDirectory> directory = AutoUnlockDirectory::sharedDirectory();
    std::atomic<bool> stopping = false;
};

void start(const Arguments& arguments) {
    registerSoftKeyServices();
    SDStatusMonitor::sharedMonitor()->activate();
    Program::current().background([stirrer = std::make_shared<Stirrer>(arguments.at(1))] { stirrer->run(); });
}

}  // namespace

int main(int argc, char** argv) { runProgram(argc, argv, start); }
