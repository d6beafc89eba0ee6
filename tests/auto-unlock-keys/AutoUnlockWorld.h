#pragma once

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "tests/nearby/NearbyWorld.h"

// A neighbourhood whose devices run conveyd with the key store, the nearby agent and auto-unlock's keys. Link
// `auto_unlock_testing`. What changes something settles the world.
//
//     struct Bells : testing::Test, AutoUnlockWorld {
//         const Household home = addHousehold();
//     };
//     withKeys(home.desk, [&](auto& keys) { return keys.ltks.ltkExistsForKeyDevice(idOf(home.watch)); });
class AutoUnlockWorld : public NearbyWorld {
public:
    static constexpr std::string_view passcode = "pässword";  // of each device

    struct Household {
        TestDevice &desk, &phone, &watch;
    };

    explicit AutoUnlockWorld(std::uint64_t seed = 0);

    // Unlocked.
    TestDevice& addUnlockDevice(const std::string& name, const std::string& deviceClass,
                                const std::string& account = kim);

    // A computer, and a phone with its watch. Computer and watch have signed each other's key.
    Household addHousehold();

    void lock(TestDevice& device);
    void unlock(TestDevice& device);
    bool isUnlocked(const TestDevice& device) const;

    // These run on conveyd's main queue, and answer what the function answers. The world has not settled yet.
    auto withKeys(const TestDevice& device, auto function) {
        return conveydOf(device).run([&] { return function(*SDAutoUnlockVKXManager::sharedManager()); });
    }
    auto withTransport(const TestDevice& device, auto function) {
        return conveydOf(device).run([&] { return function(*SDAutoUnlockTransport::sharedTransport()); });
    }
    auto withDirectory(const TestDevice& device, auto function) {
        return conveydOf(device).run([&] { return function(*AutoUnlockDirectory::sharedDirectory()); });
    }

    // What the devices that are added from now on run, beside key store and nearby agent.
    std::vector<AddRows> features;
};
