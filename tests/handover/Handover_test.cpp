#include <gtest/gtest.h>

#include <csignal>

#include "Daemon/kinhop/KinhopMessages.h"
#include "Daemon/kinhop/SDActivityEncryptionManager.h"
#include "Daemon/status/Providers.h"
#include "platform/bluetooth/Advertiser.h"
#include "platform/qdn/QDNService.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/values/PropertyList.h"
#include "tests/handover/HandoverWorld.h"

namespace {

const Dictionary onlyQDN{{"DisableKinvaleAffinorPayloads", true}};

struct Handover : testing::Test, HandoverWorld {
    explicit Handover(const Dictionary& preferences = {})
        : phone(addConveyd("Phone", "kim@example.com", preferences)),
          desk(addConveyd("Desk", "kim@example.com", preferences)) {}

    std::vector<Bytes> onAir() const { return ether.advertisements(bluetooth::Kind::activity); }
    int keyRequests() const { return desk.log->count("Requesting Encryption key via"); }

    TestDevice &phone, &desk;
    OfferingApp app{phone};
};

struct HandoverByEitherWay : Handover, testing::WithParamInterface<bool> {
    HandoverByEitherWay() : Handover(GetParam() ? onlyQDN : Dictionary()) {}
};
INSTANTIATE_TEST_SUITE_P(OverQDN, HandoverByEitherWay, testing::Bool());

TEST_P(HandoverByEitherWay, AnActivityIsFoundTakenReplacedAndClosed) {
    ScanningApp scanner(desk), stranger(addConveyd("Stranger", "sam"));
    app.offer("recipe for soup");
    EXPECT_EQ(scanner.news(), (Texts{"found Phone", "Phone: recipe fo"}));
    EXPECT_EQ(*scanner.request(phone, "recipe for soup", INT64_MAX, "!"), Texts{"recipe for soup!"});
    EXPECT_EQ(app.reports(), Texts{"Desk has it"});
    EXPECT_EQ(*stranger.request(phone, "recipe for soup"), Texts{"POSIX 65"});

    const auto before = onAir();
    app.offer("recipe for soup");
    phone.setFact(facts::bluetooth, false);
    phone.setFact(facts::bluetooth, true);
    world.advance(25s);
    EXPECT_EQ(onAir(), before);
    EXPECT_EQ(scanner.news(), Texts{});

    app.offer("map");
    EXPECT_EQ(*scanner.request(phone, "recipe for soup"), Texts{"app 7"});
    app.offer("");
    world.advance(1900ms);
    EXPECT_EQ(assertionsOf(phone), 1u);
    world.advance(200ms);
    EXPECT_EQ(assertionsOf(phone) + onAir().size(), 0u);
    world.advance(10s);
    EXPECT_EQ(scanner.news(), (Texts{"Phone: map", "Phone: ", "lost Phone"}));
    EXPECT_EQ(stranger.news(), Texts{});
    EXPECT_EQ(keyRequests(), 1);
    EXPECT_FALSE(holdsRecords(phone) || holdsRecords(desk));

    int exchanges = 0;
    for (const Dictionary& event : RecordedMetrics(desk.folder).lines(metrics::dashboardFile))
        exchanges += event.get("_cat", "") == "Kinhop" && event.get("success", false) &&
                     event.get("wasAffinor", -1) == !GetParam();
    EXPECT_EQ(exchanges, 3);
}

TEST_P(HandoverByEitherWay, ARequestEndsOnceAtItsTime) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    app.program.kill();  // nobody is left to answer
    const auto unanswered = scanner.request(phone, "recipe", 8);
    world.advance(8900ms);
    EXPECT_EQ(*unanswered, Texts{});
    EXPECT_TRUE(holdsRecords(desk));
    world.advance(200ms);
    EXPECT_EQ(*unanswered, Texts{"POSIX 60"});

    cut(phone, desk);
    const auto cutOff = scanner.request(phone, "recipe"), expired = scanner.request(phone, "recipe", INT64_MIN);
    world.advance(20s);
    EXPECT_EQ(*cutOff, Texts{"QDNSendErrorDomain 3"});
    EXPECT_EQ(expired->size(), 1u);
    EXPECT_FALSE(holdsRecords(desk));
}

TEST_F(Handover, LaterClientsFindItTooButNotWhatIsForThePairedDevice) {
    app.offer("recipe");
    ScanningApp(desk).program.kill();
    EXPECT_EQ(ether.scannerCount(), 0u);
    world.advance(11s);
    ScanningApp second(desk);
    EXPECT_EQ(second.news(), (Texts{"found Phone", "Phone: recipe"}));
    EXPECT_EQ(ScanningApp(desk).news(), Texts{"Phone: recipe"});
    second.news();

    app.offer("secret", {{SFActivityOptionPairedDeviceOnlyKey, true}});
    ScanningApp late(desk);
    addConveyd("Tablet");
    EXPECT_EQ(second.news(), Texts{});
    EXPECT_EQ(late.news(), Texts{});
}

TEST_F(Handover, APairedWatchGetsWhatIsOnlyForIt) {
    TestDevice& watch = addConveyd("Watch");
    watch.setFact(facts::deviceClass, "watch");
    ASSERT_FALSE(pair(phone, watch));
    ScanningApp scanner(watch);
    app.offer("secret", {{SFActivityOptionPairedDeviceOnlyKey, true}});
    EXPECT_EQ(scanner.lastHeardOf(phone), "secret");
}

TEST_F(Handover, AScanForCopiesHearsNothingElse) {
    ScanningApp scanner(desk, SFActivityScanTypeCopyPaste);
    app.offer("recipe");
    app.offer("copied", {{SFActivityAdvertiserOptionFlagCopyPasteKey, true}});
    EXPECT_EQ(scanner.news(), (Texts{"found Phone", "Phone: copied"}));
}

TEST_F(Handover, ReplayedBytesReachNoClient) {
    ScanningApp scanner(desk);
    app.offer("first");
    const Bytes old = onAir().at(0);
    app.offer("second");
    phone.setPreference("AlwaysSendPayload", true);
    app.offer("pushed");  // with the counter 0
    app.program.kill();
    world.advance(11s);
    scanner.news();

    TestProgram& attacker = phone.client();
    attacker.run([&] {
        *attacker.keep(std::make_unique<bluetooth::Advertiser>(SFMainQueue(), bluetooth::Kind::activity))->start(old);
    });
    world.advance(30s);
    EXPECT_EQ(scanner.news(), Texts{});
    EXPECT_TRUE(desk.log->contains("New key is same. Replay!"));
}

TEST_F(Handover, KeysOutlastRestartsAndAreFetchedAgainAfterAReset) {
    ScanningApp scanner(desk);
    app.offer("first");
    conveydOf(desk).restart();
    conveydOf(phone).restart();
    world.advance(6s);
    app.offer("second");
    EXPECT_EQ(scanner.lastHeardOf(phone), "second");
    EXPECT_EQ(keyRequests(), 1);

    conveydOf(phone).signal(SIGUSR1);
    EXPECT_EQ(onAir().size(), 0u);
    app.offer("third");
    EXPECT_EQ(scanner.lastHeardOf(phone), "third");
    EXPECT_EQ(keyRequests(), 2);

    // Phone answers no second request within five seconds, so this one succeeds only when it falls back to QDN.
    conveydOf(phone).signal(SIGUSR1);
    world.advance(1s);
    app.offer("fourth");
    world.advance(4s);
    EXPECT_EQ(scanner.lastHeardOf(phone), "third");
    world.advance(2s);
    EXPECT_EQ(scanner.lastHeardOf(phone), "fourth");
}

TEST_F(Handover, TheCounterBeginsAnewWithAKeyThatCameUnasked) {
    ScanningApp scanner(desk), onPhone(phone);
    for (const char* text : {"first", "second", "third"}) app.offer(text);
    conveydOf(phone).signal(SIGUSR1);
    world.advance(6s);
    OfferingApp(desk).offer("recipe");  // Phone asks for the key to this, and sends its own new one
    app.offer("fourth");
    EXPECT_EQ(scanner.lastHeardOf(phone), "fourth");
    EXPECT_EQ(keyRequests(), 1);
}

TEST_F(Handover, ADeviceThatHasLeftBeforeItsKeyCameIsNotFound) {
    ScanningApp scanner(addConveyd("Tablet", "kim@example.com", onlyQDN));
    auto hold = conveydOf(phone).run(QDNService::holdDelivery);
    app.offer("recipe");
    app.program.kill();
    world.advance(12s);
    hold.cancel();
    world.advance(20s);
    EXPECT_EQ(scanner.news(), Texts{});
    OfferingApp(phone).offer("recipe");
    EXPECT_EQ(scanner.news(), (Texts{"found Phone", "Phone: recipe"}));
}

TEST_F(Handover, AnOfferIsSealedAnewWhenTheLastDeviceHasLeftAndComesBack) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    desk.setFact(facts::accountName, "");
    EXPECT_EQ(onAir().size() + assertionsOf(phone), 0u);
    world.advance(11s);
    EXPECT_EQ(scanner.lastHeardOf(phone), "");
    desk.setFact(facts::accountName, "kim@example.com");
    EXPECT_EQ(scanner.lastHeardOf(phone), "recipe");
}

TEST_F(Handover, SleepBluetoothAndManagementStopIt) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    scanner.news();
    desk.setFact(facts::bluetooth, false);
    EXPECT_EQ(scanner.news(), Texts{"lost Phone"});
    desk.setFact(facts::bluetooth, true);
    EXPECT_EQ(scanner.lastHeardOf(phone), "recipe");

    desk.setFact(facts::asleep, true);
    world.advance(10s);
    EXPECT_EQ(scanner.lastHeardOf(phone), "");
    desk.setFact(facts::asleep, false);
    EXPECT_EQ(scanner.lastHeardOf(phone), "recipe");

    phone.setFact(facts::asleep, true);
    phone.setFact(facts::asleep, false);
    EXPECT_EQ(onAir().size() + assertionsOf(phone), 0u);
    phone.setFact(facts::handoverAllowed, false);
    app.offer("map");
    EXPECT_EQ(onAir().size(), 0u);
}

TEST_F(Handover, WhatManagementForbidsEndsAndGoesOnOnceItIsAllowed) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    scanner.news();
    for (TestDevice* device : {&phone, &desk}) {
        SCOPED_TRACE(device->name);
        device->setFact(facts::handoverAllowed, false);
        EXPECT_EQ(*scanner.request(phone, "recipe"), Texts{"POSIX 1"});
        EXPECT_EQ(onAir().size() + assertionsOf(phone), device == &phone ? 0u : 2u);
        world.advance(11s);
        EXPECT_EQ(scanner.news(), Texts{"lost Phone"});

        phone.setPreference("AlwaysSendPayload", true);
        app.offer("pushed"), app.offer("recipe");
        EXPECT_EQ(scanner.news(), Texts{});
        phone.setPreference("AlwaysSendPayload", false);
        app.offer("map"), app.offer("recipe");

        device->setFact(facts::handoverAllowed, true);
        EXPECT_EQ(scanner.news(), (Texts{"found Phone", "Phone: recipe"}));
    }
}

TEST_F(Handover, WhatAppsWantBeforeTheFirstUnlockBeginsWithIt) {
    for (TestDevice* device : {&phone, &desk}) {
        device->setFact(facts::uiLocked, true);
        device->setFact(facts::lockState, facts::bagLocked);
        device->setFact(facts::unlockedSinceBoot, false);
        conveydOf(*device).restart();
    }
    ScanningApp scanner(desk);
    app.offer("recipe");
    EXPECT_EQ(onAir().size() + ether.scannerCount(), 0u);
    for (TestDevice* device : {&phone, &desk}) device->setFact(facts::lockState, facts::bagUnlocked);
    EXPECT_EQ(scanner.lastHeardOf(phone), "recipe");
}

TEST_F(Handover, NoKeyIsAskedForDuringAnAttemptToUnlock) {
    struct Attempt : UnlockAttemptProvider {
        bool attemptInProgress() override { return runs; }
        bool runs = true;
    };
    const auto attempt = std::make_shared<Attempt>();
    conveydOf(desk).program().publish<UnlockAttemptProvider>(attempt);
    ScanningApp scanner(desk);
    app.offer("recipe");
    EXPECT_EQ(keyRequests(), 0);
    attempt->runs = false;
    world.advance(11s);
    EXPECT_EQ(scanner.lastHeardOf(phone), "recipe");
}

TEST_F(Handover, EachOfTwoAppsAnswersAndTheLastOneEndsTheOffer) {
    OfferingApp second(phone);
    ScanningApp scanner(desk);
    for (OfferingApp* each : {&app, &second}) each->offer("recipe");
    EXPECT_EQ(*scanner.request(phone, "recipe"), Texts{"recipe"});
    for (const OfferingApp* each : {&app, &second}) EXPECT_EQ(each->reports(), Texts(2, "Desk has it"));
    EXPECT_FALSE(holdsRecords(phone));

    app.program.kill();
    EXPECT_EQ(onAir().size(), 1u);
    second.program.kill();
    EXPECT_EQ(onAir().size() + assertionsOf(phone), 0u);
}

TEST_F(Handover, AnAppHearsThatItsAnswerFoundNoDevice) {
    struct SlowApp : SFActivityAdvertiserClient {
        void activityPayloadForAdvertisementPayload(Bytes, std::optional<std::string>, std::optional<SFPeerDevice>,
                                                    PayloadReply reply) override {
            open = reply;
        }
        void didSendPayloadForActivityIdentifier(std::optional<Uuid>, std::optional<SFPeerDevice>,
                                                 Error error) override {
            reports.push_back(error.code);
        }
        PayloadReply open;
        std::vector<std::int64_t> reports;
    };
    const auto slow = std::make_shared<SlowApp>();
    app.program.kill();
    TestProgram& program = phone.client();
    program.run([&] { program.keep(std::make_unique<SFActivityAdvertiser>(slow)); });
    TestDevice& tablet = addConveyd("Tablet", "kim@example.com", onlyQDN);
    ScanningApp(tablet).request(phone, "recipe");
    tablet.setFact(facts::accountName, "");
    program.run([&] { std::exchange(slow->open, nullptr)(Uuid{{1}}, toBytes("recipe"), {}); });
    world.settle();
    EXPECT_EQ(slow->reports, std::vector<std::int64_t>{posix::hostUnreachable});
    EXPECT_FALSE(holdsRecords(phone));
}

TEST_F(Handover, TheLastThreePushesAreTakenWithoutAsking) {
    phone.setPreference("AlwaysSendPayload", true);
    ScanningApp scanner(desk);
    for (const char* text : {"one", "two", "three", "four"}) app.offer(text);
    EXPECT_EQ(scanner.news(), (Texts{"found Phone", "Phone: one", "Phone: two", "Phone: three", "Phone: four"}));
    EXPECT_EQ(app.reports(), Texts(4, "Desk has it"));
    EXPECT_EQ(onAir().size(), 0u);
    EXPECT_EQ(*scanner.request(phone, "two"), Texts{"two"});
    EXPECT_EQ(*scanner.request(phone, "two", 10, "!"), Texts{"app 7"});
    EXPECT_EQ(*scanner.request(phone, "one"), Texts{"app 7"});
}

TEST_F(Handover, APushOfADeviceThatHasLeftTheAccountIsDropped) {
    phone.setPreference("AlwaysSendPayload", true);
    ScanningApp scanner(desk);
    auto hold = conveydOf(desk).run(QDNService::holdDelivery);
    app.offer("recipe");
    phone.setFact(facts::accountName, "");
    hold.cancel();
    world.settle();
    EXPECT_TRUE(desk.log->contains("No QDN device found for identifier"));
    EXPECT_EQ(scanner.news(), Texts{});
}

TEST_F(Handover, MalformedBodiesChangeNothing) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    scanner.news();
    world.advance(6s);
    const int keysSaved = desk.log->count("Saved decryption key");

    const Dictionary wrongKinds{
        {"rKeyDataRepresentation", "text"}, {"rAdvPayload", "text"},      {"rActPayload", 5}, {"rAdvData", "text"},
        {"rClientCommand", Bytes(3)},       {"rActPayloadErrorDomain", 1}};
    const Bytes whole = *plist::write(Dictionary{{"rAdvData", Bytes(14)}, {"rKeyDataRepresentation", Bytes(40)}});
    const std::vector<Bytes> bodies{
        {}, *plist::write(Array{1}), *plist::write(wrongKinds), Bytes(whole.begin(), whole.end() - 9)};
    conveydOf(phone).run([&] {
        for (std::uint16_t type = 1; type <= 5; ++type) {
            QDNService service(type < kinhop::keyRequestType ? kinhop::activityTopic : kinhop::encryptionTopic);
            for (const Bytes& body : bodies)
                *service.sendProtobuf({body, type, type == 2 || type == 5}, {"device:" + idOf(desk)}, 300);
        }
    });
    world.advance(20s);
    EXPECT_EQ(desk.log->count("Could not decode protobuf data"), 15);
    EXPECT_EQ(scanner.news(), Texts{});
    EXPECT_EQ(desk.log->count("Saved decryption key"), keysSaved);
    EXPECT_EQ(*scanner.request(phone, "recipe"), Texts{"recipe"});
}

// Some of these are still well-formed, so all that is asked is that the next hand-over works.
TEST_F(Handover, MutatedBodiesDoNoLastingHarm) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    const Bytes key = conveydOf(phone).run([] {
        return *SDActivityEncryptionManager::sharedEncryptionManager()->dataRepresentationForCurrentEncryptionKey();
    });
    const Dictionary named{{"rAdvPayload", OfferingApp::bytesOf("recipe")}, {"rActPayload", Bytes(3)}};
    const Dictionary messages[] = {named,
                                   named,
                                   {{"rAdvData", Bytes(14, 2)}, {"rActPayload", Bytes(3)}},
                                   {{"rKeyDataRepresentation", key}},
                                   {{"rKeyDataRepresentation", key}}};
    for (std::uint16_t type = 1; type <= 5; ++type) {
        const Bytes whole = *plist::write(messages[type - 1]);
        for (std::size_t place = type; place < whole.size(); place += 7) {
            Bytes body = whole;
            body[place] ^= 0x81;
            conveydOf(phone).run([&] {
                *QDNService(type < kinhop::keyRequestType ? kinhop::activityTopic : kinhop::encryptionTopic)
                     .sendProtobuf({body, type, type == 2 || type == 5}, {"device:" + idOf(desk)}, 300);
            });
            world.settle();
        }
    }
    world.advance(20s);
    EXPECT_GT(desk.log->count("Could not decode protobuf data"), 0);
    app.offer("map");
    EXPECT_EQ(scanner.lastHeardOf(phone), "map");
    EXPECT_EQ(*scanner.request(phone, "map"), Texts{"map"});
    EXPECT_FALSE(holdsRecords(phone) || holdsRecords(desk));
}

TEST_F(Handover, AppsLearnOfTheirPeersOrThatThereIsNoService) {
    ScanningApp scanner(desk);
    app.offer("recipe");
    Texts answers;
    TestProgram& asker = desk.client();
    asker.run([&] {
        const auto service = kondu::Connection::toService(std::string(kSFActivityAdvertisingService), SFMainQueue())
                                 ->remote<SFActivityAdvertiserProtocol>();
        asker.keep(service);
        const auto note = [&](std::optional<SFPeerDevice> peer, const Error&) {
            answers.push_back(peer ? peer->name + " " + std::to_string(peer->keyCounter) : "nobody");
        };
        service->loginIDWithOptions({}, [&](auto login, const Error&) { answers.push_back(login.value_or("")); });
        service->peerForUUID(bluetoothIDOf(phone).text(), note);
        service->peerForUUID(Uuid().text(), note);
        service->pairedSFPeerDevicesWithOptions({},
                                                [note](auto peers, const Error& error) { note(peers.at(0), error); });
    });
    world.settle();
    EXPECT_EQ(answers, (Texts{"kim@example.com", "Phone 2", "nobody", "Phone 2"}));

    EXPECT_EQ(
        ScanningApp(addConveyd("Off", "kim@example.com", {{"DisableKinvale", true}})).request(phone, "recipe")->size(),
        1u);
}

}  // namespace
