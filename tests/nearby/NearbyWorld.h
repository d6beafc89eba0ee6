#pragma once

#include "Daemon/nearby/SDNearbyAgent.h"
#include "platform/bluetooth/Advertiser.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

// Something that only advertises, and may say any bytes. Used from the test's body.
class TestThing {
public:
    TestThing(TestDevice& device, bluetooth::Kind type, Duration interval);

    void say(const Dictionary& fields);
    void sayBytes(const Bytes& bytes);
    void fallSilent();

    TestDevice& device;
    const Uuid identifier = TestNeighbourhood::bluetoothIDOf(device);

private:
    TestProgram& program_ = device.client();
    bluetooth::Advertiser& advertiser_;
    const Duration interval_;
};

// A neighbourhood whose devices run conveyd with the nearby agent and the contact hashes. Link `nearby_testing`.
class NearbyWorld : public TestNeighbourhood {
public:
    static constexpr const char* kim = "kim@example.com";

    using TestNeighbourhood::TestNeighbourhood;

    TestDevice& addConveyd(const std::string& name, const Profile& profile = {}, std::vector<AddRows> more = {});
    TestProgram& installNearby(TestDevice& device, std::vector<AddRows> more);  // the same, on one that has been added
    TestThing addThing(const std::string& name, bluetooth::Kind type, Duration interval = 300ms);

    TestProgram& conveydOf(const TestDevice& device) const { return *daemons_.at(device.name); }
    static TestProgram& appOn(TestDevice& device);  // a new one, with the rights to discover and to hold sessions

    // Runs on conveyd's main queue, and settles.
    void withAgent(const TestDevice& device, const std::function<void(SDNearbyAgent&)>& action);
    std::string stateOf(const TestDevice& device, const std::string& what = "");
    int wakeUpsWithin(Duration time);  // lets it pass, and answers at how many moments a timer fired

private:
    std::map<std::string, TestProgram*> daemons_;
};
