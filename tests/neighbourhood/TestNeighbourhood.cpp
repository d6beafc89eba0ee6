#include "tests/neighbourhood/TestNeighbourhood.h"

#include "courierd/Courierd.h"
#include "etherd/Neighbourhood.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceClasses.h"
#include "platform/settings/DeviceFacts.h"

using etherd::Neighbourhood;

TestDevice& TestNeighbourhood::addDevice(const std::string& name, const Profile& profile) {
    TestDevice& device = world.addDevice(name);
    device.publishInEachProgram<Ether>(ether.entrance());
    if (!profile.deviceClass.empty()) *applyDeviceClass(device.device, profile.deviceClass);
    device.setFact(facts::deviceName, name);
    device.setFact(facts::accountName, profile.account);
    couriers_[name] = &device.install(builtManifest("com.velmar.courierd"), courierd::startCourierd);
    world.settle();
    return device;
}

ether::DeviceID TestNeighbourhood::idOf(const TestDevice& device) { return Facts(device.device).get(facts::deviceID); }

void TestNeighbourhood::setDistance(const TestDevice& a, const TestDevice& b, double metres) {
    ether.inside([&](Neighbourhood& hood) { *hood.directory.setDistance({idOf(a), idOf(b), metres}); });
    world.settle();
}

void TestNeighbourhood::cut(const TestDevice& a, const TestDevice& b, std::optional<ether::ServiceID> only) {
    ether.inside([&](Neighbourhood& hood) { *hood.directory.cut({idOf(a), idOf(b), only}); });
    world.settle();
}

void TestNeighbourhood::cut(const TestDevice& alone, std::optional<ether::ServiceID> only) {
    ether.inside([&](Neighbourhood& hood) { *hood.directory.cut({idOf(alone), {}, only}); });
    world.settle();
}

void TestNeighbourhood::joinAll() {
    ether.inside([](Neighbourhood& hood) { *hood.directory.join({}, {}); });
    world.settle();
}

ether::Layout TestNeighbourhood::layout() const {
    ether::Layout copy;
    ether.inside([&](Neighbourhood& hood) { copy = hood.layout; });
    return copy;
}
