#include "tests/unlock/TestUnlocking.h"

#include "Daemon/core/TestConveyd.h"
#include "Daemon/paired-unlock/PairedUnlockRows.h"
#include "Daemon/paired-unlock/SDUnlockQDNController.h"
#include "keystore-client/RemoteSessions.h"
#include "platform/ether/Client.h"
#include "platform/ether/CourierMessages.h"
#include "platform/ether/TapMessages.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SoftKeyStore.h"
#include "platform/keystore/SoftServices.h"
#include "platform/kondu/Connection.h"
#include "platform/pairing/PairingFile.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Text.h"
#include "vuvidir/SFCompanionProtocols.h"
#include "wardend/Wardend.h"

namespace {

const std::string pairedDevice(QDNDefaultPairedDevice);

struct CompanionLine {
    const std::shared_ptr<kondu::Connection> connection =
        kondu::Connection::toService(std::string(kSFCompanionServiceName), Program::current().mainQueue);
};

struct DeliveryHold {
    Subscription hold;
};

std::vector<AddRows> withUnlockRows(std::vector<AddRows> rows) {
    rows.push_back([](CoreRegistry& registry) {
        registry.features.push_back({.name = "key store", .order = startOrder::keyStore, .make = [] {
                                         registerSoftKeyServices();
                                         return nullptr;
                                     }});
        addPairedUnlockRows(registry);
    });
    return rows;
}

// Listens to the tap, and sends in any device's name.
struct AirTool {
    explicit AirTool(std::shared_ptr<std::vector<TestUnlocking::Message>> carried)
        : tap(ether::ServiceID::tap, Program::current().mainQueue,
              {.connected = [this] { tap.send(ether::tap::Listen{true}); },
               .received =
                   [carried](const ether::Frame& frame) {
                       const auto line = frame.as<ether::tap::Carried>();
                       const auto type = line ? parseNumber<int>(line->type) : std::nullopt;
                       if (type && line->topic.starts_with(SDUnlockTopic))
                           carried->push_back({line->fromName, *type, line->payload.value_or(Bytes())});
                   }},
              line) {}

    const std::shared_ptr<ether::ProgramLine> line = ether::onlookerLine();
    ether::Client tap;
    ether::Client messages{ether::ServiceID::messages, Program::current().mainQueue, {}, line};
};

TestProgram& programWithEther(TestWorld& world, MemoryEther& ether) {
    TestDevice& device = world.addDevice("air");
    device.publishInEachProgram<Ether>(ether.entrance());
    return device.client();
}

}  // namespace

UnlockingDevice::UnlockingDevice(TestDevice& device, std::vector<AddRows> moreRows)
    : device(device),
      daemon(installConveyd(device, withUnlockRows(std::move(moreRows)))),
      client(device.client(
          {.identifier = "com.velmar.unlock",
           .entitlements = {{"application-identifier", "com.velmar.unlock"}, {kSFUnlockManagerEntitlement, true}}})) {
    device.install(builtManifest("com.velmar.wardend"), startWardend);
    setPasscode("pässcode of " + device.name);
}

void UnlockingDevice::setPasscode(const std::string& text) {
    passcode = text;
    device.run([&] { *setDevicePasscode(device.device, text, vkx::passcodeRoundsForTests); });
    device.world.settle();
}

void UnlockingDevice::becomeNew() {
    setPasscode("");
    device.setFact(facts::lockState, facts::bagUnlocked);
}

void UnlockingDevice::lock() {
    device.run([] {
        const testDisk::Spared spared;
        *DeviceLock().lock();
    });
    device.world.settle();
}

void UnlockingDevice::unlock() {
    device.run([&] {
        const testDisk::Spared spared;
        *DeviceLock().unlock(asBytes(passcode));
    });
    device.world.settle();
}

bool UnlockingDevice::isLocked() const { return !Facts(device.device).isUnlocked(); }

void UnlockingDevice::request(const std::function<void(SFUnlockProtocol&)>& send) {
    client.run([&] {
        const auto companion = Program::current().shared<CompanionLine>()->connection->remote<SFCompanionProtocol>();
        companion->createUnlockManagerWithReply([send](std::shared_ptr<kondu::Target> target, const Error& error) {
            if (!target) target = kondu::makeTarget([error](const kondu::Call& call) { call.reply.fail(error); });
            send(*kondu::makeProxy<SFUnlockProtocol>(target));
        });
    });
    device.world.settle();
}

UnlockAnswerRef UnlockingDevice::askForFlag(
    const std::function<void(SFUnlockProtocol&, SFUnlockProtocol::FlagReply)>& send) {
    const auto answer = std::make_shared<UnlockAnswer>();
    request([answer, send](SFUnlockProtocol& manager) {
        send(manager, [answer](bool flag, const Error& error) { *answer = {answer->count + 1, flag, {}, error}; });
    });
    return answer;
}

UnlockAnswerRef UnlockingDevice::enable(const std::string& typed) {
    return askForFlag([typed](auto& manager, auto reply) {
        manager.enableUnlockWithDevice(pairedDevice, false, secureCopy(asBytes(typed)), reply);
    });
}

UnlockAnswerRef UnlockingDevice::disable() {
    return askForFlag([](auto& manager, auto reply) { manager.disableUnlockWithDevice(pairedDevice, reply); });
}

UnlockAnswerRef UnlockingDevice::stash() {
    return askForFlag([](auto& manager, auto reply) { manager.establishStashBagWithCompletionHandler(reply); });
}

UnlockAnswerRef UnlockingDevice::askState() {
    const auto answer = std::make_shared<UnlockAnswer>();
    request([answer](SFUnlockProtocol& manager) {
        manager.unlockStateForDevice(pairedDevice, [answer](std::optional<SFUnlockState> state, const Error& error) {
            *answer = {answer->count + 1, state && state->unlockEnabled, state, error};
        });
    });
    return answer;
}

bool UnlockingDevice::saysOn() {
    const auto answer =
        askForFlag([](auto& manager, auto reply) { manager.unlockEnabledWithDevice(pairedDevice, reply); });
    CHECK(device.world.advanceUntil([&] { return answer->count > 0; }, 1min) && !answer->error);
    return answer->flag;
}

void UnlockingDevice::stopHearing() {
    daemon.run([] { Program::current().shared<DeliveryHold>()->hold = QDNService::holdDelivery(); });
    device.world.settle();
}

void UnlockingDevice::hearAgain() {
    daemon.run([] { Program::current().shared<DeliveryHold>()->hold.cancel(); });
    device.world.settle();
}

// By filling the key store's table.
int UnlockingDevice::openKeyStoreSessions() {
    return daemon.run([] {
        SecureBytes key, signedKey;
        vkx_create_signing_key(vkx::deviceKeyBag, 9, &key);
        vkx_sign_signing_key(vkx::deviceKeyBag, 9, key, 9, key, &signedKey);
        std::vector<vkx::SessionHandle> ours;
        vkx::SessionHandle handle = 0;
        while (!vkx_remote_session(vkx::deviceKeyBag, vkx::session::createEscrow, key, signedKey, {}, &handle))
            ours.push_back(handle);
        for (const vkx::SessionHandle each : ours) vkx_reset_session(each);
        return static_cast<int>(vkx::SoftKeyStore::sessionsMax - ours.size());
    });
}

int UnlockingDevice::escrowRecords() const {
    const Dictionary bag = SettingsFile(device.device.libraryFolder() / "KeyStore" / "bag.plist").read();
    return std::count_if(bag.begin(), bag.end(), [](const Entry& entry) { return entry.key.starts_with("Escrow-"); });
}

int UnlockingDevice::escrowSecrets() {
    Value items;
    KeychainItems(device.device)
        .copyMatching({{kKeychainAttrAccount, "com.velmar.conveyd.unlock"},
                       {kKeychainReturnAttributes, true},
                       {kKeychainMatchLimit, kKeychainMatchLimitAll}},
                      &items);
    return items.as<Array>() ? items.as<Array>()->size() : 0;
}

Path UnlockingDevice::keyFile() const {
    const Uuid pairingID = pairing::readPairings(device.device).back().pairingID;
    return pairing::storesFolder(device.device) / pairingID.text() / "com.velmar.sharing" / "ltk.plist";
}

TestUnlocking::TestUnlocking(std::uint64_t seed) : TestNeighbourhood(seed), onlooker_(programWithEther(world, ether)) {
    onlooker_.run([this] { Program::current().publish<AirTool>(std::make_shared<AirTool>(carried_)); });
}

UnlockingDevice& TestUnlocking::add(const std::string& name, const Profile& profile, std::vector<AddRows> moreRows) {
    return devices_.emplace_back(addDevice(name, profile), std::move(moreRows));
}

std::vector<TestUnlocking::Message> TestUnlocking::takeMessages() { return std::exchange(*carried_, {}); }

std::vector<int> TestUnlocking::takeTypes() {
    std::vector<int> types;
    for (const Message& message : takeMessages()) types.push_back(message.type);
    return types;
}

void TestUnlocking::inject(const UnlockingDevice& from, const UnlockingDevice& to, int type, const Bytes& payload) {
    const std::ptrdiff_t before = std::ssize(*carried_);
    onlooker_.run([&] {
        CHECK(Program::current().find<AirTool>()->messages.send(
            ether::messages::Inject{idOf(from.device), idOf(to.device), std::string(SDUnlockTopic),
                                    static_cast<std::uint16_t>(type), payload}));
    });
    world.settle();
    if (std::ssize(*carried_) > before && (*carried_)[before].type == type) carried_->erase(carried_->begin() + before);
}
