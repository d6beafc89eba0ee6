#pragma once

#include <map>

#include "platform/ether/Layout.h"
#include "platform/testing/TestWorld.h"
#include "tests/neighbourhood/MemoryEther.h"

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
    TestProgram& courierOf(const TestDevice& device) const { return *couriers_.at(device.name); }
    static ether::DeviceID idOf(const TestDevice& device);

    void setDistance(const TestDevice& a, const TestDevice& b, double metres);
    void cut(const TestDevice& a, const TestDevice& b, std::optional<ether::ServiceID> only = {});
    void cut(const TestDevice& alone, std::optional<ether::ServiceID> only = {});
    void joinAll();
    ether::Layout layout() const;

    TestWorld world;
    MemoryEther ether{world};

private:
    std::map<std::string, TestProgram*> couriers_;
};
