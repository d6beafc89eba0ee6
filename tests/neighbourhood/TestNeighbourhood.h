#pragma once

#include <map>

#include "platform/ether/Layout.h"
#include "platform/ether/Spool.h"
#include "platform/pairing/PairingControl.h"
#include "platform/testing/TestWorld.h"
#include "tests/neighbourhood/MemoryEther.h"

namespace etherd {
class Directory;
}

// The fixture for what passes between devices: each has its real courierd, and all share one real etherd, in one
// process and in virtual time. Link `neighbourhood_testing`.
//
//     struct Bells : testing::Test, TestNeighbourhood {
//         TestDevice& phone = addDevice("Phone", {.account = "kim@example.com"});
//         TestDevice& watch = addDevice("Watch", {.deviceClass = "watch", .account = "kim@example.com"});
//     };
//     setDistance(phone, watch, 40);
//
// Used from the test's body; what changes something settles the world.
class TestNeighbourhood {
public:
    struct Profile {
        std::string deviceClass;  // empty: the facts' defaults
        std::string account;      // empty: nobody is signed in
    };

    explicit TestNeighbourhood(std::uint64_t seed = 0) : world(seed) {}

    TestDevice& addDevice(const std::string& name, const Profile& profile = {});
    // A copy of the device's folder runs beside it, with its courierd alone: both are the same device to the others.
    TestDevice& startCopy(const TestDevice& device);
    TestProgram& courierOf(const TestDevice& device) const { return *couriers_.at(device.name); }
    static ether::DeviceID idOf(const TestDevice& device);
    static Uuid bluetoothIDOf(const TestDevice& device);

    // As `device pair`: virtual time passes until they are paired, or have failed to.
    Error pair(TestDevice& phone, TestDevice& watch, Duration configureTime = 3s);
    // The same, but returns at once. The answers of the two sides are appended as they come.
    std::shared_ptr<std::vector<Error>> beginPairing(TestDevice& phone, TestDevice& watch, Duration configureTime = 3s);
    // As `device pair remove`, `activate` and `archive`: `changePairing(phone, watch, &pairing::Control::remove)`.
    using PairingChange = void (pairing::Control::*)(Uuid, pairing::Control::Done);
    Error changePairing(TestDevice& device, const TestDevice& peer, PairingChange change);

    void setDistance(const TestDevice& a, const TestDevice& b, double metres);
    void cut(const TestDevice& a, const TestDevice& b, std::optional<ether::ServiceID> only = {});
    void cut(const TestDevice& alone, std::optional<ether::ServiceID> only = {});
    void joinAll();
    void forget(const TestDevice& stopped);  // as `air forget`
    ether::Layout layout() const;

    // While etherd is stopped: what waits in it, as after months or from an earlier version.
    void changeLetters(const std::function<void(const ether::Spool&, ether::Spool::Changes&)>& change);

    TestWorld world;
    MemoryEther ether{world};

private:
    void change(const std::function<Result<void>(etherd::Directory&)>& change);

    std::map<std::string, TestProgram*> couriers_;
};
