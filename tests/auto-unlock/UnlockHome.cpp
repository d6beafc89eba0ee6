/*
 * Builds a simulated home of a computer, a phone and the watch paired with it, and drives the
 * computer's unlock manager for the tests. An observer on the desk collects how enablings and
 * attempts end; each wait takes exactly one new end, so every begun action needs its own wait. A
 * tap on the ether appends traffic to one shared list, from which messages and radio frames are
 * read with separate cursors. Most calls let the world settle before they return, so a test sees
 * the finished effect.
 */
#include "tests/auto-unlock/UnlockHome.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock/AutoUnlockRows.h"
#include "notewaved/Notewaved.h"
#include "platform/ether/Client.h"
#include "platform/power/PowerAssertions.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/DynamicStore.h"
#include "platform/values/Text.h"
#include "tests/auto-unlock-keys/AutoUnlockKeysRows.h"
#include "vuvidir/SFAutoUnlockDynamicStore.h"
#include "vuvidir/nearby/Sessions.h"

namespace {

using Tapped = std::vector<ether::tap::Carried>;

// Simulated time, so a wait that fails does not hold up the run for this long.
constexpr Duration endWaitMax = 15min;
// The bytes in front of the envelope in each radio frame, which takeFrames() cuts off.
constexpr std::size_t fragmentHeadSize = 4;

struct Tap {
    // Listening is asked for on connection, since the request needs a line to go over. The
    // callback holds this, so the object must stay where it was made.
    explicit Tap(const std::shared_ptr<Tapped>& tapped)
        : client(ether::ServiceID::tap, Program::current().mainQueue,
                 {.connected = [this] { client.send(ether::tap::Listen{true}); },
                  .received =
                      [tapped](const ether::Frame& frame) {
                          const auto carried = frame.as<ether::tap::Carried>();
                          // Lines without a payload are dropped here, which lets the readers below
                          // dereference it without a test.
                          if (carried && carried->payload && carried->service != ether::ServiceID::air)
                              tapped->push_back(*carried);
                      }},
                 ether::onlookerLine()) {}

    ether::Client client;
};

// The tap sits on a device of its own, outside the list that leftovers() looks through. The list
// is shared, because the program fills it while the test reads it.
std::shared_ptr<Tapped> startTap(TestWorld& world, MemoryEther& ether) {
    const auto tapped = std::make_shared<Tapped>();
    TestDevice& device = world.addDevice("air");
    device.publishInEachProgram<Ether>(ether.entrance());
    TestProgram& program = device.client();
    program.keep(program.run([&] { return std::make_unique<Tap>(tapped); }));
    return tapped;
}

}  // namespace

// The tap comes up before the devices, so their pairing is heard too, and the phone must exist
// before the watch that pairs with it.
UnlockHome::UnlockHome(std::uint64_t seed)
    : AutoUnlockWorld(seed),
      tapped_(startTap(world, ether)),
      desk(add("Desk", "computer")),
      phone(add("Phone", "phone")),
      watch(addPairedWatch("Watch", phone)) {
    observeDesk();
}

TestDevice& UnlockHome::add(const std::string& name, const std::string& deviceClass, const std::string& account) {
    // The set is looked at each time the function runs, not when the device is added, so a name
    // put in later takes effect at the next restart.
    features = {[this, name](CoreRegistry& registry) {
        withoutSessionManager.contains(name) ? addAutoUnlockKeysRows(registry) : addAutoUnlockRows(registry);
    }};
    TestDevice& device = *devices_.emplace_back(&addUnlockDevice(name, deviceClass, account));
    device.install(builtManifest("com.velmar.notewaved"), notewavedMain);
    return device;
}

TestDevice& UnlockHome::addPairedWatch(const std::string& name, TestDevice& itsPhone, const std::string& account) {
    TestDevice& added = add(name, "watch", account);
    // pair() returns an error, so an empty one is the good case. Five seconds then pass before the
    // watch is used.
    CHECK(!pair(itsPhone, added));
    world.advance(5s);
    return added;
}

void UnlockHome::observeDesk() {
    withManager(desk, [&](auto& manager) { manager.addObserver(heard); });
}

void UnlockHome::restartConveyd(TestDevice& device) {
    conveydOf(device).restart();
    world.settle();
    // The observer was lost with the old program, so the desk must be given it again or its ends
    // would go unheard.
    if (&device == &desk) observeDesk();
}

// For a desk whose program was started anew by other means. Ends already in the lists are counted
// as taken, so the next wait looks for a new one.
void UnlockHome::hearDeskAgain() {
    observeDesk();
    enablingsTaken_ = heard->enablings.size();
    attemptsTaken_ = heard->attempts.size();
}

// The action runs on the manager's queue, where its parts may be touched, and what it set going is
// carried through before this returns.
void UnlockHome::withParts(const TestDevice& device, const std::function<void(Parts&)>& action) {
    withManager(device, [&](auto& manager) { manager.onQueue(action); });
    world.settle();
}

void UnlockHome::beginEnabling(const TestDevice& key, std::string_view typed) {
    withManager(desk, [&](auto& manager) {
        manager.enableAutoUnlockWithDevice({.uniqueID = idOf(key)}, secureCopy(asBytes(typed)));
    });
    world.settle();
}

UnlockHome::End UnlockHome::endOfEnabling() {
    // Returns at once if the end has already come during beginEnabling().
    world.advanceUntil([&] { return heard->enablings.size() > enablingsTaken_; }, endWaitMax);
    // Exactly one new end is allowed. With one taken before, the list must now hold two: still one
    // means the wait ran out, and three means an end was reported twice.
    CHECK(heard->enablings.size() == ++enablingsTaken_);
    return heard->enablings.back();
}

UnlockHome::End UnlockHome::enable(const TestDevice& key, std::string_view typed) {
    beginEnabling(key, typed);
    return endOfEnabling();
}

void UnlockHome::beginAttempt(AttemptType type) {
    withManager(desk, [&](auto& manager) { manager.attemptAutoUnlock({type}); });
    world.settle();
}

UnlockHome::End UnlockHome::endOfAttempt() {
    // Counted like the enablings, with a counter of its own, so the two kinds can be mixed in one
    // test.
    world.advanceUntil([&] { return heard->attempts.size() > attemptsTaken_; }, endWaitMax);
    CHECK(heard->attempts.size() == ++attemptsTaken_);
    return heard->attempts.back();
}

UnlockHome::End UnlockHome::attempt() {
    beginAttempt();
    return endOfAttempt();
}

void UnlockHome::enableAndLock() {
    CHECK(!enable(watch).error);
    lock(desk);
    // Throws away the messages of the enabling, so the next takeMessages() starts with the
    // attempt. The cursor for radio frames stays where it is.
    takeMessages();
}

bool UnlockHome::disable(const TestDevice& key) {
    // A reply that has not come when the world settles counts as a failure.
    bool disabled = false;
    withManager(desk, [&](auto& manager) {
        manager.disableAutoUnlockForDevice({.uniqueID = idOf(key)}, [&](bool done, const Error&) { disabled = done; });
    });
    world.settle();
    return disabled;
}

std::vector<SFAutoUnlockDevice> UnlockHome::eligibleDevices(const std::string& bundleID) {
    std::vector<SFAutoUnlockDevice> devices;
    withManager(desk, [&](auto& manager) {
        manager.eligibleDevicesRequestFromBundleID(bundleID, [&](auto listed, const Error&) { devices = listed; });
    });
    world.settle();
    return devices;
}

// Asks as an app would, by way of the list of eligible devices. A key that is not listed counts as
// off, just like one listed without the flag.
bool UnlockHome::saysOn(const TestDevice& key) {
    return std::ranges::any_of(eligibleDevices("com.example.app"), [&](const auto& device) {
        return device.uniqueID == idOf(key) && device.unlockEnabled;
    });
}

bool UnlockHome::holdsSecrets(const TestDevice& key) {
    return withKeys(key, [&](auto& keys) {
        const bool secret = keys.secrets.escrowSecretExistsForDevice(idOf(desk));
        // The escrow secret and the ranging key must be there together or missing together. A
        // half-removed pairing stops the test here.
        CHECK(secret == keys.secrets.rangingKeyForDeviceID(idOf(desk)).has_value());
        return secret;
    });
}

std::vector<UnlockHome::Carried> UnlockHome::takeMessages() {
    world.settle();
    std::vector<Carried> messages;
    for (; messagesTaken_ < tapped_->size(); ++messagesTaken_) {
        const ether::tap::Carried& line = (*tapped_)[messagesTaken_];
        // Lines whose type is not a number belong to other traffic and are passed over. The cursor
        // moves past them too, so they are not looked at again.
        const auto type = parseNumber<std::uint32_t>(line.type);
        if (type && line.topic == SDAutoUnlockTransport::unlockTopic)
            messages.push_back(
                {line.fromName, *type, proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(*line.payload), *line.payload});
    }
    return messages;
}

std::vector<UnlockHome::Carried> UnlockHome::takeFrames() {
    world.settle();
    std::vector<Carried> frames;
    while (framesTaken_ < tapped_->size()) {
        // A copy, because the list could move in memory if the tap added a line while the frame is
        // being opened below.
        const ether::tap::Carried line = (*tapped_)[framesTaken_++];
        if (line.topic != nearby::framePort || line.payload->front() != nearby::frameType::autoUnlock) continue;
        // A payload of 20 bytes leaves 16 for the envelope.
        const Bytes bytes(line.payload->begin() + fragmentHeadSize, line.payload->end());
        const auto opened = withKeys(desk, [&](auto& keys) {
            // The desk's keys for the watch serve both directions. A frame they can't open is
            // still listed, with an empty wrapper and its raw bytes.
            return envelope::readFromBLE(bytes, bluetoothIDOf(watch), keys).valueOr({}).plain;
        });
        frames.push_back({line.fromName, opened.messageType, opened, bytes});
    }
    return frames;
}

std::vector<std::uint32_t> UnlockHome::typesOf(const std::vector<Carried>& carried, std::uint32_t below) {
    std::vector<std::uint32_t> types;
    for (const Carried& each : carried)
        if (each.type < below || each.type == SDAutoUnlockMessageTypeZPLKInfo) types.push_back(each.type);
    return types;
}

std::vector<std::string> UnlockHome::leftovers() {
    // Gives timeouts and delayed closing 70 seconds to finish, so what is found afterwards is
    // really left behind.
    world.advance(70s);
    std::vector<std::string> left;
    if (ether.scannerCount() > 0) left.push_back("a scanner");
    for (TestDevice* device : devices_) {
        // Such a device runs no session manager, so there are no parts to ask.
        if (withoutSessionManager.contains(device->name)) continue;
        const auto note = [&](bool held, const std::string& what) {
            if (held) left.push_back(device->name + ": " + what);
        };
        withParts(*device, [&](Parts& parts) {
            note(parts.attempts.attemptsWithSessions() > 0, "an attempt");
            note(parts.keySessions.count() + parts.keyPairings.count() + parts.lockPairings.count() > 0, "a session");
            note(!PowerAssertions::current()->held().empty(), "a power assertion");
            const Value stored = DynamicStore().copy(SFAutoUnlockDynamicStoreSharingDomainKey);
            const auto* flags = stored.as<Dictionary>();  // a phone whose disk was full when it started has none
            // A dictionary without the key counts as an attempt in progress, so the daemon has to
            // have written false. No dictionary at all counts as none.
            note(flags && flags->get(SFAutoUnlockDynamicStoreInProgressKey, true), "the flag of an attempt");
        });
        withAgent(*device, [&](auto& agent) { note(!agent.sessions()->connections.peers().empty(), "a connection"); });
        // A restart can end a link without a line in the log, so each one excuses one missing
        // stop. With 3 starts, 2 stops and conveyd started twice, 3 > 2 + 2 - 1 is false and
        // nothing is noted; without the restart, 3 > 2 is.
        note(device->log->count("Starting ZPLK") >
                 device->log->count("Stopping ZPLK network") + conveydOf(*device).starts() - 1,
             "a peer-to-peer link");
        // Read from the log, because a reset of the key store removes the very sessions that would
        // show the leak.
        note(device->log->contains("Resetting all VKX sessions"), "key-store sessions");
    }
    return left;
}
