#pragma once

#include <set>

#include "Daemon/auto-unlock/ManagerParts.h"
#include "platform/ether/TapMessages.h"
#include "tests/auto-unlock-keys/AutoUnlockWorld.h"

// What the observers of a session manager have been told.
struct HeardByObserver final : SDAutoUnlockSessionManagerObserver {
    struct End {
        Error error;
        SFAutoUnlockDevice device;
        Dictionary results;
        bool counted = false;
    };

    void didEnableWithDevice(const SFAutoUnlockDevice& device) override { enablings.push_back({{}, device}); }
    void didFailToEnableDevice(const SFAutoUnlockDevice& device, const Error& error) override {
        enablings.push_back({error, device});
    }
    void didBeginAttemptWithDevice(const SFAutoUnlockDevice& device) override { beginnings.push_back(device.name); }
    void didCompleteUnlockWithDevice(const SFAutoUnlockDevice& device) override {
        attempts.push_back({{}, device, device.results});
    }
    void didFailUnlockWithResults(const Dictionary& results, const Error& error, bool counted) override {
        attempts.push_back({error, {}, results, counted});
    }

    std::vector<End> enablings, attempts;
    std::vector<std::string> beginnings;
};

// A computer, and a phone with its watch, all with the whole of auto-unlock, and a tap on what passes between them.
// Link `auto_unlock_home`. What changes something settles the world.
class UnlockHome : public AutoUnlockWorld {
public:
    using Parts = SDAutoUnlockSessionManager::Parts;
    using End = HeardByObserver::End;

    struct Carried {
        std::string from;  // the device's name
        std::uint32_t type = 0;
        SDAutoUnlockSessionWrapper wrapper;  // plain
        Bytes bytes;                         // as they were carried
    };

    explicit UnlockHome(std::uint64_t seed = 0);

    TestDevice& add(const std::string& name, const std::string& deviceClass, const std::string& account = kim);
    TestDevice& addPairedWatch(const std::string& name, TestDevice& itsPhone, const std::string& account = kim);

    // On the computer. These let time pass until the end is told, and check that it is told once.
    End enable(const TestDevice& key, std::string_view typed = passcode);
    End attempt();
    // The same in two halves.
    void beginEnabling(const TestDevice& key, std::string_view typed = passcode);
    End endOfEnabling();
    void beginAttempt(AttemptType type = AttemptType::unlock);
    End endOfAttempt();

    void enableAndLock();  // the watch, and then the computer; nothing carried so far is kept
    bool disable(const TestDevice& key);
    bool saysOn(const TestDevice& key);
    bool holdsSecrets(const TestDevice& key);  // for the computer; both or none
    std::vector<SFAutoUnlockDevice> eligibleDevices(const std::string& bundleID);

    void restartConveyd(TestDevice& device);
    void hearDeskAgain();  // after its conveyd has ended otherwise; what had no end then gets none
    // From its next start conveyd has only the keys there, and a script may take the session manager's place.
    std::set<std::string> withoutSessionManager;

    auto withManager(const TestDevice& device, auto function) {
        return conveydOf(device).run([&] { return function(*SDAutoUnlockSessionManager::sharedManager()); });
    }
    void withParts(const TestDevice& device, const std::function<void(Parts&)>& action);

    // Since the last call: the device messages of the feature, or its frames on plain links, opened with the key that
    // the computer has for the watch.
    std::vector<Carried> takeMessages();
    std::vector<Carried> takeFrames();
    static std::vector<std::uint32_t> typesOf(const std::vector<Carried>& carried, std::uint32_t below = 200);

    // Lets a minute pass, and names what is still held on any device: sessions, links, scanners, assertions.
    std::vector<std::string> leftovers();

    const std::shared_ptr<HeardByObserver> heard = std::make_shared<HeardByObserver>();

private:
    void observeDesk();

    const std::shared_ptr<std::vector<ether::tap::Carried>> tapped_;
    std::vector<TestDevice*> devices_;
    std::size_t messagesTaken_ = 0, framesTaken_ = 0, enablingsTaken_ = 0, attemptsTaken_ = 0;

public:
    TestDevice &desk, &phone, &watch;
};
