/*
 * Builds devices that share one etherd and drives their pairing, distances and cuts from a test.
 * Requests to a device's registry go through a short-lived client program, whose answers gather in
 * a shared vector while virtual time passes. Changes to the neighbourhood go through change(),
 * which runs them inside etherd, repeats them while a device is still unknown there, and settles
 * the world. changeLetters() instead edits etherd's stored messages while etherd is stopped.
 */
#include "tests/neighbourhood/TestNeighbourhood.h"

#include "courierd/Courierd.h"
#include "etherd/Neighbourhood.h"
#include "platform/kondu/Connection.h"
#include "platform/pairing/PairingFile.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceClasses.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestDisk.h"

using etherd::Neighbourhood;

namespace {

// From a new program, which ends with the answer.
void askRegistry(TestDevice& device, const std::shared_ptr<std::vector<Error>>& answers,
                 const std::function<void(pairing::Control&, pairing::Control::Done)>& request) {
    TestProgram& tool =
        device.client({.identifier = "com.velmar.device", .entitlements = {{pairing::manageEntitlement, true}}});
    tool.run([&] {
        // The answer comes after this body has returned, so the program has to keep the connection
        // until then.
        const auto& courier =
            tool.keep(kondu::Connection::toService(pairing::serviceName, Program::current().mainQueue));
        // The answers are captured by value: the vector lives on even if the test has let go of
        // it.
        request(*courier->remote<pairing::Control>(), [answers](Error error) {
            answers->push_back(error);
            Program::current().exit(0);
        });
    });
}

}  // namespace

// The ether and the facts are set before courierd is installed, so its first life already finds
// them.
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

TestDevice& TestNeighbourhood::startCopy(const TestDevice& device) {
    using enum std::filesystem::copy_options;
    TestDevice& copy = world.addDevice("Copy");
    {
        const testDisk::Spared spared;
        // What addDevice() has just put there must go first, so that the copy holds the original's
        // facts, its device ID among them, and none of its own.
        remove_all(copy.folder);
        std::filesystem::copy(device.folder, copy.folder, recursive | copy_symlinks);
    }
    copy.publishInEachProgram<Ether>(ether.entrance());
    // This courierd is not entered in couriers_, so courierOf() does not find it.
    copy.install(builtManifest("com.velmar.courierd"), courierd::startCourierd);
    world.settle();
    return copy;
}

ether::DeviceID TestNeighbourhood::idOf(const TestDevice& device) { return Facts(device.device).get(facts::deviceID); }

Uuid TestNeighbourhood::bluetoothIDOf(const TestDevice& device) {
    return Uuid::parse(Facts(device.device).get(facts::bluetoothID)).value();
}

// Both sides get the same code, by which they belong together. The answers are in order of arrival
// and do not tell which side gave them.
std::shared_ptr<std::vector<Error>> TestNeighbourhood::beginPairing(TestDevice& phone, TestDevice& watch,
                                                                    Duration configureTime) {
    const auto answers = std::make_shared<std::vector<Error>>();
    const Uuid code = phone.device.random.uuid();
    askRegistry(watch, answers, [&](auto& registry, auto done) { registry.pairWithPhone(code, done); });
    askRegistry(phone, answers,
                [&](auto& registry, auto done) { registry.pairWithWatch(code, toSeconds(configureTime), done); });
    return answers;
}

Error TestNeighbourhood::pair(TestDevice& phone, TestDevice& watch, Duration configureTime) {
    const auto answers = beginPairing(phone, watch, configureTime);
    // By default this waits at most 2 min 3 s for the two answers.
    CHECK(world.advanceUntil([&] { return answers->size() == 2; }, configureTime + 2min));
    world.settle();
    // Either side's error counts: the pair is made only if both answers are empty.
    return answers->front() ? answers->front() : answers->back();
}

Error TestNeighbourhood::changePairing(TestDevice& device, const TestDevice& peer, PairingChange change) {
    Uuid pairingID;
    // Without a pairing with that peer the ID stays as it was made, and the registry's answer to
    // it is what the caller gets.
    for (const pairing::Pairing& each : pairing::readPairings(device.device))
        if (each.peer == idOf(peer)) pairingID = each.pairingID;
    const auto answers = std::make_shared<std::vector<Error>>();
    askRegistry(device, answers, [&](auto& registry, auto done) { (registry.*change)(pairingID, done); });
    CHECK(world.advanceUntil([&] { return !answers->empty(); }, 1min));
    world.settle();
    return answers->front();
}

// A neighbourhood that a power cut has set back may have to hear of the devices first.
void TestNeighbourhood::change(const std::function<Result<void>(etherd::Directory&)>& change) {
    Error refusal;
    const auto isDone = [&] {
        // Each attempt overwrites the refusal, so a success after a first "no such file" leaves
        // none behind.
        ether.inside([&](Neighbourhood& hood) { refusal = change(hood.directory).error(); });
        return !refusal.is(posix::domain, posix::noSuchFile);
    };
    // Only "no such file" is worth waiting for. Any other refusal ends the attempts at once, and
    // one that outlasts the minute is fatal below.
    if (!isDone()) world.advanceUntil(isDone, 1min);
    if (refusal) fatal(refusal.description());
    world.settle();
}

void TestNeighbourhood::setDistance(const TestDevice& a, const TestDevice& b, double metres) {
    change([&](etherd::Directory& directory) { return directory.setDistance({idOf(a), idOf(b), metres}); });
}

void TestNeighbourhood::cut(const TestDevice& a, const TestDevice& b, std::optional<ether::ServiceID> only) {
    change([&](etherd::Directory& directory) { return directory.cut({idOf(a), idOf(b), only}); });
}

void TestNeighbourhood::cut(const TestDevice& alone, std::optional<ether::ServiceID> only) {
    change([&](etherd::Directory& directory) { return directory.cut({idOf(alone), {}, only}); });
}

void TestNeighbourhood::joinAll() {
    change([](etherd::Directory& directory) { return directory.join({}, {}); });
}

void TestNeighbourhood::forget(const TestDevice& stopped) {
    change([&](etherd::Directory& directory) { return directory.forget(idOf(stopped)); });
}

ether::Layout TestNeighbourhood::layout() const {
    ether::Layout copy;
    // Copied inside etherd's program, so the caller's layout does not change under it later.
    ether.inside([&](Neighbourhood& hood) { copy = hood.layout; });
    return copy;
}

void TestNeighbourhood::changeLetters(const std::function<void(const ether::Spool&, ether::Spool::Changes&)>& change) {
    // Connections are refused before etherd is killed, so that no client brings it back while its
    // spool is open here.
    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    // Opening the storage takes a running program, and the first device lends one; so there must
    // be a device. The folder is still etherd's own.
    world.devices().front()->run([&] {
        const ether::Storage storage(Device::current(), ether.stateFolder);
        const auto spool = *ether::Spool::open(storage, "messages", sql::Durability::late);
        ether::Spool::Changes changes;
        change(*spool, changes);
        CHECK(spool->commit(std::move(changes)));
    });
    ether.setFailure({});
}
