/*
 * Checks what QDNService promises about messages while devices, daemons, routes, clocks and
 * accounts fail or change around it. The fixture has a phone and a desk of one account; `ann`
 * mostly sends from the phone and `atDesk` listens. A test sends, disturbs something, lets
 * simulated time pass, and then takes events by kind: messages, reports, receipts or others.
 * take() removes what it returns and needs no settling before it, while events() shows just what
 * has come so far. Expected lists are exact, so a repeated or misplaced event fails a test as
 * surely as a lost one.
 */
#include "platform/qdn/QDNService.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/kondu/Connection.h"
#include "platform/qdn/CourierProtocol.h"
#include "platform/qdn/QDNAddressQuery.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using enum TestCorrespondent::Event::Kind;
using Texts = std::vector<std::string>;

const Dictionary withReceipt{{QDNSendMessageOptionWantsClientAcknowledgementKey, true}};
Dictionary within(double seconds) { return {{QDNSendMessageOptionTimeoutKey, seconds}}; }

Texts numbers(int count) {
    Texts texts;
    for (int number = 0; number < count; ++number) texts.push_back(std::to_string(number));
    return texts;
}

struct Messages : testing::Test, TestNeighbourhood {
    explicit Messages(std::uint64_t seed = 0) : TestNeighbourhood(seed) {}

    void sendToDesk(const Texts& texts, const Dictionary& options = {}) {
        // A failed ASSERT leaves only this helper; the test that called it goes on.
        for (const std::string& text : texts) ASSERT_TRUE(ann.send(text, {toDesk}, options));
    }

    TestDevice& phone = addDevice("Phone", {"phone", "ann@example.com"});
    TestDevice& desk = addDevice("Desk", {"computer", "ann@example.com"});
    // The correspondents are built from the devices, so they must be declared after them.
    TestCorrespondent ann{phone}, atDesk{desk};
    const std::string toDesk = TestCorrespondent::destinationOf(desk);
};

// Hands the parameter on as the seed of the neighbourhood, so that one test runs under several
// seeds; the plain fixture uses 0.
struct MessagesInAnyOrder : Messages, testing::WithParamInterface<std::uint64_t> {
    MessagesInAnyOrder() : Messages(GetParam()) {}
};

TEST_F(Messages, ListOwnDevicesAndTellOnlyOfRealChanges) {
    // The two topics differ in whom they list: the first has the desk, which shares the account,
    // while the second has nobody until a device is paired.
    TestCorrespondent watcher(phone, {"com.velmar.private.ferrix.kinvale.activity"}),
        pairedOnly(phone, {"com.velmar.private.ferrix.kinvale.auth"});
    addDevice("Stranger", {.account = "eve@example.com"});
    const QDNDevice listed = watcher.program.run([&] { return watcher.service().devices().at(0); });
    EXPECT_EQ(listed.uniqueIDOverride, idOf(desk));
    EXPECT_EQ(listed.modelIdentifier, "Vantor30,1");
    EXPECT_EQ(listed.operatingSystemVersion, (QDNDevice::Version{5, 0, 0}));
    EXPECT_EQ(listed.bluetoothUUID, Uuid::parse(Facts(desk.device).get(facts::bluetoothID)));
    EXPECT_TRUE(listed.isNearby && listed.isConnected && listed.supportsKinhop && !listed.isActive &&
                !listed.supportsTethering);
    EXPECT_EQ(pairedOnly.program.run([&] { return pairedOnly.service().devices().size(); }), 0u);
    EXPECT_EQ(phone.run([] { return QDNService(TestCorrespondent::topic).devices().size(); }), 0u)
        << "without the right";

    // Three changes in a row, but the watcher hears of each kind once. At 50 metres the desk is no
    // longer nearby yet still connected, so no "connected" is expected. Without cloud pairing its
    // Bluetooth identifier is gone from the list.
    desk.setFact(facts::cellularData, true);
    setDistance(phone, desk, 50);
    desk.setFact(facts::cloudPaired, false);
    EXPECT_EQ(watcher.take(other), (Texts{"nearby", "devices Desk"}));
    EXPECT_TRUE(watcher.program.run([&] { return watcher.service().devicesForBTUUID(*listed.bluetoothUUID).empty(); }));

    // With etherd dead the list of connected devices becomes empty; within a second the desk is
    // back in it. The sign-out then empties the device list as well.
    ether.kill();
    EXPECT_EQ(watcher.take(other), Texts{"connected"});
    world.advance(1s);
    phone.setFact(facts::accountName, "");
    EXPECT_EQ(watcher.take(other), (Texts{"connected Desk", "no account", "devices", "connected"}));
}

TEST_F(Messages, NotNowKeepsAMessageAndThoseBehindItInTheInboxWithoutAReceipt) {
    bool hasRoom = false;
    // "first" comes at 0 and at 60 seconds and is put off both times. The next try would be at
    // 120, so after 90 seconds it has been heard twice, and "second", which is behind it, not at
    // all.
    atDesk.onEachMessage([&] {
        if (!hasRoom) atDesk.service().notNow(60s);
    });
    sendToDesk({"first", "second"}, withReceipt);
    world.advance(90s);
    EXPECT_EQ(atDesk.take(message), (Texts{"first", "first"}));
    EXPECT_TRUE(ann.take(receipt).empty());

    hasRoom = true;
    // The pause ends with the program's life: the new one gets both messages without waiting for
    // the 120th second.
    atDesk.program.restart();
    EXPECT_EQ(atDesk.take(message), (Texts{"first", "second"}));
    EXPECT_EQ(ann.take(receipt).size(), 2u);
}

TEST_F(Messages, TheDefaultPairedDeviceIsTheActiveOneOnBothSides) {
    const std::string pairedOnly = "com.velmar.private.ferrix.kinvale.auth", toPaired(QDNDefaultPairedDevice);
    TestDevice &first = addDevice("First", {"watch"}), &second = addDevice("Second", {"watch"});
    TestCorrespondent atPhone(phone, {pairedOnly}), atFirst(first, {pairedOnly}), atSecond(second, {pairedOnly});
    // These calls answer an error, so false means that the pairing worked. The device paired last
    // becomes the active one.
    ASSERT_FALSE(pair(phone, first) || pair(phone, second));
    const auto namesOf = [](TestCorrespondent& person) {
        Texts names;
        for (const QDNDevice& device : person.program.run([&] { return person.service().devices(); }))
            names.push_back(device.name + (device.isActive && device.isDefaultPairedDevice ? " active" : ""));
        return names;
    };
    // The account's topic lists the desk and both watches; the paired-only topic leaves the desk
    // out.
    EXPECT_EQ(namesOf(ann), (Texts{"Desk", "First", "Second active"}));
    EXPECT_EQ(namesOf(atPhone), (Texts{"First", "Second active"}));
    EXPECT_EQ(namesOf(atFirst), Texts{"Phone"});
    EXPECT_TRUE(atSecond.send("from the watch", {toPaired}));
    EXPECT_EQ(atPhone.take(message), Texts{"from the watch"});

    ASSERT_FALSE(changePairing(phone, first, &pairing::Control::activate));
    EXPECT_EQ(atPhone.take(other), (Texts{"devices First Second", "active First"}));
    cut(first);
    // First is active but cut off, so the message waits. It still arrives after the sign-out,
    // because a pairing does not depend on the account.
    EXPECT_TRUE(atPhone.send("outlasts the account", {toPaired}));
    EXPECT_TRUE(atPhone.send("to the other", {TestCorrespondent::destinationOf(second)}));
    phone.setFact(facts::accountName, "");
    joinAll();
    EXPECT_EQ(atFirst.take(message), Texts{"outlasts the account"});

    cut(first);
    EXPECT_TRUE(atPhone.send("ends with the pairing", {toPaired}));
    // Removing the pairing ends what waits for that device: the third report is a failure, not a
    // delivery.
    ASSERT_FALSE(changePairing(phone, first, &pairing::Control::remove));
    EXPECT_EQ(atPhone.take(report), (Texts{"sent", "sent", "unknown destination"}));
}

TEST_F(Messages, GoToEachServiceByItsActionOrItsDelegateAndCanBeAnswered) {
    // A second service on the desk with the same topic. It overrides no callback, so its actions
    // alone deal with what it hears, and both services must get the message.
    struct Second final : QDNServiceDelegate {
        QDNService service{TestCorrespondent::topic};
    };
    const Uuid question = *Uuid::parse("00000000-0000-0000-0000-000000000007");
    atDesk.program.run([&] {
        Second& second = *atDesk.program.keep(std::make_unique<Second>());
        // Requests and responses of one type have separate actions; a request that landed here
        // would fail the test.
        second.service.setProtobufActionForIncomingResponsesOfType(1, [](auto&&...) { ADD_FAILURE(); });
        second.service.setProtobufActionForIncomingRequestsOfType(
            1, [](const QDNProtobuf&, QDNService& service, const auto& account, const std::string& fromID,
                  const QDNMessageContext& context) {
                // Answers with a dictionary made from the sender's device name and the account's
                // status. Giving the request's identifier lets the asker match the answer to its
                // question.
                EXPECT_TRUE(service.sendMessage(
                    {{service.deviceForFromID(fromID)->name, account->registrationStatus}}, {fromID}, 300,
                    {{QDNSendMessageOptionPeerResponseIdentifierKey, context.outgoingResponseIdentifier}}));
            });
        second.service.addDelegate(second, Program::current().makeQueue("second"));
    });
    Dictionary options = withReceipt;
    // The identifier goes in as 16 bytes and comes back from send() as its text.
    options[QDNSendMessageOptionUUIDKey] = Bytes(question.bytes.begin(), question.bytes.end());
    EXPECT_EQ(*ann.send("hello", {toDesk}, options), question.text());
    // Nothing may call back from inside send(); the events come once the world settles.
    EXPECT_TRUE(ann.events().empty());
    world.settle();

    ASSERT_EQ(atDesk.events().size(), 1u) << "the answer's report is the second service's";
    EXPECT_FALSE(atDesk.events()[0].context.fromServerStorage);
    EXPECT_EQ(atDesk.events()[0].context.serverReceivedTime, world.engine.wallTime());
    // The report, the receipt and the second service's answer.
    ASSERT_EQ(ann.events().size(), 3u);
    EXPECT_EQ(ann.events()[0].text, "sent");
    EXPECT_EQ(ann.take(receipt).size(), 1u);
    EXPECT_EQ(ann.events().back().context.incomingResponseIdentifier, question.text());
    EXPECT_EQ(ann.take(message), (Texts{Dictionary{{"Phone", 5}}.description()}));

    // A repeated identifier is accepted and reported as sent, but the desk hears "hello" only
    // once. The first "sent" in the list is still that of the original.
    EXPECT_TRUE(ann.send("the same identifier", {toDesk}, options));
    EXPECT_EQ(ann.take(report), (Texts{"sent", "sent"}));
    EXPECT_EQ(atDesk.take(message), Texts{"hello"});
}

TEST_F(Messages, AreRefusedAtOnceOrNotAtAll) {
    const std::string toStranger =
        TestCorrespondent::destinationOf(addDevice("Stranger", {.account = "eve@example.com"}));
    // One unknown destination refuses the whole send, even next to a good one. The size that is
    // too large is 1,048,577 bytes, one more than the mebibyte that other tests send.
    const std::tuple<Texts, std::size_t, QDNRefusal> cases[] = {
        {{}, 1, QDNRefusal::noDestination},
        {{toDesk, toStranger}, 1, QDNRefusal::unknownDestination},
        {{"eve@example.com"}, 1, QDNRefusal::unknownDestination},
        {{std::string(QDNDefaultPairedDevice)}, 1, QDNRefusal::unknownDestination},
        {{toDesk}, (1 << 20) + 1, QDNRefusal::tooLarge},
    };
    for (const auto& [to, size, refusal] : cases)
        EXPECT_EQ(ann.send(std::string(size, 'x'), to).error(), QDNError(refusal));
    // This program has no right to the topic, yet the size is what it hears of: sendMessage
    // measures the dictionary before it turns to the Exchange. The array alone has 16,384
    // elements, so with what holds them the message is over the limit.
    EXPECT_EQ(phone.run([&] {
        return QDNService(ann.topic).sendMessage({{"a", Array(QDNMaxMessageValues)}}, {toDesk}, 300).error();
    }),
              QDNError(QDNRefusal::tooLarge));
    EXPECT_EQ(phone.run([&] { return QDNService(ann.topic).sendProtobuf({}, {toDesk}, 300).error(); }),
              QDNError(QDNRefusal::notEntitled));

    // A time-out of 0 is no refusal. The send is accepted, reported as timed out, and never heard.
    EXPECT_TRUE(ann.send("late", {toDesk}, within(0)));
    EXPECT_EQ(ann.take(report), Texts{"timed out"});
    EXPECT_EQ(atDesk.take(message), Texts{});
}

TEST_F(Messages, WaitOverRestartsOfEverythingStartTheirProgramAndKeepTheirOrder) {
    desk.stop();
    // The desk is off, so all hundred must wait elsewhere, and then survive the phone's stop and
    // etherd's death before the desk starts again.
    sendToDesk(numbers(100), withReceipt);
    world.settle();
    phone.stop();
    ether.kill();
    desk.reboot();
    EXPECT_TRUE(atDesk.events().back().context.fromServerStorage);
    EXPECT_EQ(atDesk.take(message), numbers(100));

    // The phone was off when the messages were heard. Its reports and receipts have to wait for
    // it, and for the program to be started.
    world.advance(1h);
    phone.reboot();
    ann.program.start();
    EXPECT_EQ(ann.take(report), Texts(100, "sent"));
    EXPECT_EQ(ann.take(receipt).size(), 100u);
}

TEST_F(Messages, UnderWayWhenEtherdDiesArriveOnceAndInOrder) {
    // The round without the sender must come last, since it stops the phone and does not start it
    // again.
    for (const bool senderStays : {true, false}) {
        SCOPED_TRACE(senderStays);
        const auto slowCourier = courierOf(desk).program().mainQueue;
        // The desk's courier no longer reads, so the messages are on their way but unanswered when
        // etherd dies. After the resume it may meet them twice, in its socket and sent anew, and
        // must pass each on once.
        slowCourier->suspend();
        sendToDesk(numbers(10));
        world.settle();
        if (!senderStays) world.advance(1s);
        // Keeps etherd out of reach until the failure is cleared, so that it is not back before
        // the phone has stopped.
        ether.setFailure(posixError(posix::connectionRefused));
        ether.kill();
        if (!senderStays) phone.stop();
        ether.setFailure({});
        slowCourier->resume();
        world.advance(1s);
        EXPECT_EQ(atDesk.take(message), numbers(10));
        // The phone is off in this round, so there is nobody to take reports from.
        if (!senderStays) continue;
        EXPECT_EQ(ann.take(report), Texts(10, "sent"));
    }
}

TEST_F(Messages, TakeOnlyTheRoutesThatTheirOptionsAllow) {
    const std::pair<const char*, Dictionary> options[] = {
        {"near", {{QDNSendMessageOptionRequireBluetoothKey, true}}},
        {"local", {{QDNSendMessageOptionLocalDeliveryKey, true}}},
        {"forced", {{QDNSendMessageOptionForceLocalDeliveryKey, true}}},
        {"any", {}},
    };
    struct Case {
        double metres;
        bool wifi, bluetooth;
        Texts atOnce, later;
    };
    // Bluetooth reaches 1 metre but not 50, Wi-Fi reaches 50 but not 200, and beyond that only a
    // message without restrictions gets through. Without Wi-Fi at 50 metres nothing does, so all
    // four wait.
    const Case cases[] = {
        {1, true, true, {"near", "local", "forced", "any"}, {}},
        {50, true, true, {"local", "forced", "any"}, {"near"}},
        {200, true, true, {"any"}, {"near", "local", "forced"}},
        {1, false, true, {"near", "local", "forced", "any"}, {}},
        {1, true, false, {"local", "forced", "any"}, {"near"}},
        {50, false, true, {}, {"near", "local", "forced", "any"}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.metres << " m, Wi-Fi " << c.wifi << ", Bluetooth " << c.bluetooth);
        setDistance(phone, desk, c.metres);
        phone.setFact(facts::wifi, c.wifi);
        phone.setFact(facts::bluetooth, c.bluetooth);
        for (const auto& [name, option] : options) sendToDesk({name}, option);
        EXPECT_EQ(atDesk.take(message), c.atOnce);
        // Brings back nearness and Bluetooth but not Wi-Fi. In the last case all four messages
        // therefore go by Bluetooth, in the order in which they were sent.
        setDistance(phone, desk, 1);
        phone.setFact(facts::bluetooth, true);
        EXPECT_EQ(atDesk.take(message), c.later);
        EXPECT_EQ(ann.take(report), Texts(4, "sent"));
    }
}

TEST_F(Messages, FailInTimeWhoeverIsDeadAndThenNeverArrive) {
    // Each obstacle stops the message at another place, and the report must come at the same
    // moment whichever it is.
    const std::pair<const char*, Task> obstacles[] = {
        {"no route", [&] { cut(desk); }},
        {"etherd is dead", [&] { ether.setFailure(posixError(posix::connectionRefused)), ether.kill(); }},
        {"courierd is dead", [&] { courierOf(phone).kill(); }},
    };
    for (const auto& [name, obstruct] : obstacles) {
        SCOPED_TRACE(name);
        ann.program.start();
        obstruct();
        sendToDesk({"too late"}, within(0.5));
        // The time-out is half a second: nothing is reported at 499 milliseconds, and the failure
        // at 500.
        world.advance(499ms);
        EXPECT_EQ(ann.take(report), Texts{});
        world.advance(1ms);
        EXPECT_EQ(ann.take(report), Texts{"timed out"});

        // With every obstacle gone, neither a second report nor the late message may turn up.
        ann.program.restart();
        ether.setFailure({});
        joinAll();
        world.advance(2s);
        EXPECT_EQ(ann.take(report), Texts{});
        EXPECT_EQ(atDesk.take(message), Texts{});
    }
}

TEST_F(Messages, FailInTimeAlsoWhenAClockThatRanAheadIsSetRight) {
    cut(desk);
    for (const bool restarts : {false, true}) {
        SCOPED_TRACE(restarts);
        // The send is accepted while the clock is a day ahead. A deadline kept only as a time of
        // day would lie a day and 60 seconds away once the clock is set back, and 61 seconds would
        // not reach it.
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(Date::secondsPerDay));
        sendToDesk({"too late"}, within(60));
        world.settle();
        ann.program.kill();
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(-Date::secondsPerDay));
        // The second round also takes away what the daemons remember, so the deadline must hold
        // for successors that did not see the send.
        if (restarts) courierOf(phone).kill(), ether.kill();
        world.advance(61s);
        ann.program.start();
        EXPECT_EQ(ann.take(report), Texts{"timed out"});
    }
}

TEST_F(Messages, ArriveInTimeAlsoWhenOnlyTheNeighbourhoodsClockIsSet) {
    world.settle();
    // Each device is set a day back from the world's clock, and then that clock moves a day on, so
    // the devices' own time stays as it was. Only the neighbourhood's clock jumps, and a deadline
    // of 60 seconds must not be taken for long past.
    for (TestDevice* device : {&phone, &desk}) device->clock.setAhead(-Date::secondsPerDay);
    world.engine.setWallTime(world.engine.wallTime().plusSeconds(Date::secondsPerDay));
    sendToDesk({"in time"}, within(60));
    world.settle();
    EXPECT_EQ(atDesk.take(message), Texts{"in time"});
    EXPECT_EQ(ann.take(report), Texts{"sent"});
}

TEST_F(Messages, ThatTimedOutUnheardAreReportedOnceInThisLifeOrTheNext) {
    cut(desk);
    for (const bool dies : {false, true}) {
        SCOPED_TRACE(dies);
        sendToDesk({"too late"}, within(5));
        const auto busyQueue = ann.program.program().mainQueue;
        // The program lives but cannot hear its report, and the courier dies before it can. The
        // report must then come once: on the resume, or in the program's next life.
        busyQueue->suspend();
        world.advance(10s);
        courierOf(phone).kill();
        world.advance(10s);
        if (dies) ann.program.restart();
        // After a restart this is the queue of the former life, which the variable still holds.
        busyQueue->resume();
        EXPECT_EQ(ann.take(report), Texts{"timed out"});
        // A further life shows that the report, once heard, is not kept for another.
        ann.program.restart();
        EXPECT_EQ(ann.take(report), Texts{});
    }
}

TEST_F(Messages, ThatLayInASocketPastTheirTimeOutReachNoProgram) {
    std::shared_ptr<Queue> etherd;
    ether.inside([&](auto&) { etherd = Program::current().mainQueue; });
    // Suspends one station of the way at a time: the sender's courier, etherd, the receiver's
    // courier.
    for (const auto& slow : {courierOf(phone).program().mainQueue, etherd, courierOf(desk).program().mainQueue}) {
        SCOPED_TRACE(slow == etherd ? "etherd" : slow == courierOf(desk).program().mainQueue ? "receiver" : "sender");
        slow->suspend();
        sendToDesk({"too late"}, within(5));
        sendToDesk({"in time"}, within(20));
        // At 10 seconds the time-out of 5 has passed and that of 20 has not. Both messages are
        // still unread, so whoever reads them late must tell them apart.
        world.advance(10s);
        slow->resume();
        EXPECT_EQ(atDesk.take(message), Texts{"in time"});
        EXPECT_EQ(ann.take(report), (Texts{"timed out", "sent"}));
    }
}

TEST_F(Messages, AcceptedWhileCourierdIsDeadOutliveTheirSender) {
    ann.program.start();
    // The courier dies before the send and the sender right after it, so an accepted message must
    // not depend on the memory of either.
    courierOf(phone).kill();
    sendToDesk({"last words"});
    ann.program.kill();
    world.advance(5s);
    ann.program.start();
    EXPECT_EQ(atDesk.take(message), Texts{"last words"});
    EXPECT_EQ(ann.take(report), Texts{"sent"});
}

TEST_F(Messages, ThatADyingCourierdHasNotAnsweredOutliveTheirSender) {
    // The courier gets the message but cannot answer it before it dies. Its successor must neither
    // lose the message nor deliver it twice.
    courierOf(phone).program().mainQueue->suspend();
    sendToDesk({"first words"});
    world.settle();
    courierOf(phone).kill();
    ann.program.kill();
    world.advance(5s);
    ann.program.start();
    EXPECT_EQ(atDesk.take(message), Texts{"first words"});
    EXPECT_EQ(ann.take(report), Texts{"sent"});
}

// "0" and "1" come from one life of the sender and "2" from the next, with no courier there at the
// time. The order must hold across both lives.
TEST_P(MessagesInAnyOrder, OfTwoLivesThatCourierdHasMissedArriveInOrder) {
    courierOf(phone).kill();
    sendToDesk({"0", "1"});
    ann.program.kill();
    sendToDesk({"2"});
    world.advance(5s);
    EXPECT_EQ(atDesk.take(message), numbers(3));
}

// The end of the range is exclusive: the seeds are 1 to 4.
INSTANTIATE_TEST_SUITE_P(Seeds, MessagesInAnyOrder, testing::Range<std::uint64_t>(1, 5));

TEST_F(Messages, DoNotWaitForAnotherInstanceThatHangs) {
    // The same manifest makes this another instance of the sending program.
    TestProgram& other = phone.client(ann.program.manifest);
    other.run([&] {
        const auto& courier = other.keep(
            kondu::Connection::toService(std::string(qdn::messagesServiceName), Program::current().makeQueue("hangs")));
        // Greets the courier like any client and then stops listening, so whatever the courier
        // asks of this instance stays unanswered.
        courier->remote<qdn::CourierMessages>()->greet({});
        courier->queue()->suspend();
    });
    world.settle();
    sendToDesk({"hello"});
    world.advance(2s);
    EXPECT_EQ(atDesk.take(message), Texts{"hello"});
}

TEST_F(Messages, FireAndForgetFailsWhereItWouldWait) {
    const Dictionary hasty{{QDNSendMessageOptionFireAndForgetKey, true}};
    sendToDesk({"one"}, hasty);
    // Lets the first message arrive before the desk is cut off; it must not count among those that
    // would have to wait.
    world.settle();
    cut(desk);
    sendToDesk({"two"}, hasty);
    world.settle();
    joinAll();
    // The desk has joined again, but now etherd is missing. That too is a wait, so "three" fails
    // at once, and the second that follows brings nothing more.
    ether.kill();
    sendToDesk({"three"}, hasty);
    EXPECT_EQ(ann.take(report), (Texts{"sent", "no route", "no route"}));
    world.advance(1s);
    EXPECT_EQ(atDesk.take(message), Texts{"one"});
}

TEST_F(Messages, QueueOneReplacesWhereverTheOlderWaits) {
    // Not waking the program keeps the first message in the inbox, where a newer one can still
    // replace it.
    const Dictionary latestOnly{{QDNSendMessageOptionQueueOneIdentifierKey, "state"},
                                {QDNSendMessageOptionNonWakingKey, true}};
    sendToDesk({"in the inbox"}, latestOnly);
    world.settle();
    cut(desk);
    sendToDesk({"in the neighbourhood"}, latestOnly);
    world.settle();
    ether.kill();
    sendToDesk({"in the outbox", "newest"}, latestOnly);
    sendToDesk({"another"},
               {{QDNSendMessageOptionQueueOneIdentifierKey, "other"}, {QDNSendMessageOptionNonWakingKey, true}});
    world.advance(1s);
    joinAll();
    // The message in the inbox had already arrived, so it stays reported as sent although the
    // program never hears it. The next two are replaced on their way, and "newest" and "another"
    // arrive.
    EXPECT_EQ(ann.take(report), (Texts{"sent", "replaced", "replaced", "sent", "sent"}));
    EXPECT_FALSE(atDesk.program.running());
    atDesk.program.start();
    EXPECT_EQ(atDesk.take(message), (Texts{"newest", "another"}));
}

TEST_F(Messages, StayInTheInboxWhileDeliveryIsHeldAndUntilTheCallbackHasReturned) {
    Subscription& hold = atDesk.program.keep(atDesk.program.run(QDNService::holdDelivery));
    sendToDesk({"one", "fatal", "three"}, withReceipt);
    // The report tells of arrival in the inbox, which the hold does not prevent. The receipt waits
    // until the program has been given the message.
    EXPECT_EQ(ann.take(report), Texts(3, "sent"));
    EXPECT_EQ(ann.take(receipt).size() + atDesk.take(message).size(), 0u);

    atDesk.onEachMessage([&] {
        // Ends the program inside the callback for "fatal", but only in its first life; otherwise
        // it would die of that message again and again.
        if (atDesk.events().back().text == "fatal" && atDesk.program.starts() == 1) Program::current().exit(1);
    });
    atDesk.program.run([&] { hold.cancel(); });
    world.advance(5s);
    // "one" was finished and does not return. "fatal" was not, so the next life hears it again.
    // Four callbacks still make only three receipts.
    EXPECT_EQ(atDesk.take(message), (Texts{"one", "fatal", "fatal", "three"}));
    EXPECT_EQ(ann.take(receipt).size(), 3u);
}

TEST_F(Messages, FillTheOutboxAndTheInboxOnlySoFar) {
    const std::string large(1 << 20, 'x');
    const Dictionary quiet{{QDNSendMessageOptionNonWakingKey, true}};
    cut(desk);
    sendToDesk(Texts(10, large), quiet);
    world.settle();
    // The restart between the ten and the six shows that the space in use is counted across the
    // program's lives: 16 messages of a mebibyte fill it, and then a single byte is refused.
    ann.program.restart();
    sendToDesk(Texts(6, large), quiet);
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(ann.send("x", {toDesk}).error(), QDNError(QDNRefusal::noSpace));
    world.settle();
    ann.events().clear();

    joinAll();
    world.advance(1s);
    // Two sends were refused, but the word that there is space comes once.
    EXPECT_EQ(std::ranges::count(ann.take(other), "space"), 1);
    EXPECT_EQ(ann.take(report).size(), 16u);
    sendToDesk({"beyond", "the inbox"}, quiet);
    // The desk's program has not run, so the sixteen still fill its inbox. The two new ones have
    // to wait outside and are not reported.
    EXPECT_EQ(ann.take(report), Texts{});
    atDesk.program.start();
    world.advance(1s);
    const Texts heard = atDesk.take(message);
    // The sixteen large messages and the two that waited, which stay behind them in order.
    ASSERT_EQ(heard.size(), 18u);
    EXPECT_EQ(Texts(heard.begin() + 16, heard.end()), (Texts{"beyond", "the inbox"}));
}

TEST_F(Messages, WithSeveralDestinationsTheFirstDecides) {
    TestDevice& sofa = addDevice("Sofa", {.account = "ann@example.com"});
    TestCorrespondent atSofa(sofa);
    cut(sofa);
    EXPECT_TRUE(ann.send("both", {toDesk, TestCorrespondent::destinationOf(sofa)}, withReceipt));
    // The sofa is cut off, but the report is about the desk, the first destination, and does not
    // wait.
    EXPECT_EQ(ann.take(report), Texts{"sent"});
    joinAll();
    EXPECT_EQ(atSofa.take(message), Texts{"both"});
    // The one event is the desk's receipt. The sofa's late arrival adds neither a report nor a
    // receipt.
    EXPECT_EQ(ann.take(report).size() + ann.take(receipt).size(), 1u);
}

TEST_F(Messages, ReachOtherPeopleByTheirAddresses) {
    TestDevice &bobsPhone = addDevice("Bob's", {.account = "bob@example.com"}),
               &bobsDesk = addDevice("Bob's desk", {.account = "bob@example.com"});
    for (TestDevice* device : {&bobsPhone, &bobsDesk})
        device->setFact(facts::accountPhones, Array{"+1 (555) 010-0000"});
    phone.setFact(facts::accountEmails, Array{"Ann@Example.com", "only@example.com"});
    TestCorrespondent bob(bobsPhone), bobAtDesk(bobsDesk);
    const auto write = [&](const std::string& to, const Dictionary& options) {
        ASSERT_TRUE(ann.send(to, {to}, options, ann.openTopic));
    };

    bobsDesk.stop();
    phone.setFact(facts::wifi, false);
    Dictionary options = withReceipt;
    options.merge(within(60));
    // Matches the number that the account has as "+1 (555) 010-0000": the digits are the same, and
    // the punctuation does not count.
    write("1-555-0100000", options);
    EXPECT_EQ(ann.take(report).size() + bob.take(message).size(), 0u) << "near, but not online";
    phone.setFact(facts::wifi, true);
    EXPECT_EQ(bob.events().at(0).fromID, "ann@example.com");
    EXPECT_FALSE(bob.program.run([&] { return bob.service(bob.openTopic).deviceForFromID("ann@example.com"); }));
    // The time-out of 60 seconds ended with the arrival at the first phone. The copy for the desk
    // that is off is kept on, here for 40 days.
    world.advance(40 * 24h);
    bobsDesk.reboot();
    EXPECT_EQ(bobAtDesk.take(message), Texts{"1-555-0100000"});
    // Two devices have heard the message, but the sender gets one receipt.
    EXPECT_EQ(ann.take(receipt).size(), 1u);

    write("nobody@example.com", {});
    write("ONLY@example.com", {});
    // The address given as the sender's is not one of the phone's own, hence the "refused" below.
    write("bob@example.com", {{QDNSendMessageOptionFromIDKey, "eve@example.com"}});
    EXPECT_EQ(ann.take(report), (Texts{"sent", "unknown destination", "sent", "refused"}));
    // The one message is the first to Bob's phone, still untaken. What went to an address that
    // only the phone itself has is reported as sent, but does not come back to it.
    EXPECT_EQ(bob.take(message).size() + ann.take(message).size() + atDesk.take(message).size(), 1u);

    Texts known;
    ann.program.run([&] {
        ann.program.keep(std::make_unique<QDNAddressQuery>(Texts{"nobody@example.com", "BOB@example.com"},
                                                           Program::current().mainQueue,
                                                           [&](const Result<Texts>& found) { known = *found; }));
    });
    world.settle();
    // The unknown address is left out, and the other comes back in small letters.
    EXPECT_EQ(known, Texts{"bob@example.com"});
}

// What the neighbourhood has kept for months while some devices stayed off.
struct MessagesAfterMonths : Messages {
    // Whether some other device of the person has received the letter; it decides which letters
    // give way when space is short.
    enum class Had : std::uint8_t { byNobody, byAnotherDevice };
    struct Waiting {
        std::string address;
        ether::DeviceID device;
        int count;
        Had had;
    };

    // Stops the devices that are meant to be away and writes the letters straight into etherd's
    // spool, with keys from 0 to count - 1, instead of sending thousands of messages.
    void stopAndKeep(const std::vector<Waiting>& all) {
        for (TestDevice* device : {&bobsTablet, &cemsPhone, &desk}) device->stop();
        changeLetters([&](const ether::Spool&, ether::Spool::Changes& changes) {
            for (const auto& [address, device, count, had] : all)
                for (const std::string& key : numbers(count)) {
                    ether::Letter letter{{.key = key,
                                          .from = idOf(phone),
                                          .to = device,
                                          .fromAddress = "ann@example.com",
                                          .toAddress = address,
                                          .topic = ann.openTopic,
                                          .identifier = key}};
                    letter.uploaded = true;
                    letter.isUnclaimed = had == Had::byNobody;
                    changes.add(letter);
                }
        });
        world.advance(2s);
    }

    void write(const Texts& addresses) {
        for (const std::string& address : addresses) ASSERT_TRUE(ann.send("new", {address}, {}, ann.openTopic));
    }

    TestDevice &bobsPhone = addDevice("Bob's", {.account = "bob@example.com"}),
               &bobsTablet = addDevice("Bob's tablet", {.account = "bob@example.com"}),
               &cemsPhone = addDevice("Cem's", {.account = "cem@example.com"});
    TestCorrespondent bob{bobsPhone};
};

TEST_F(MessagesAfterMonths, ThatOnePersonHasNotHadHoldUpNobodyElses) {
    // Cem's 4096 letters have reached nobody, so they stay and a new one for him is refused. Those
    // for Ann and Bob have been had by another device, and must not stand in the way of new ones.
    stopAndKeep({{"bob@example.com", idOf(bobsTablet), 4096, Had::byAnotherDevice},
                 {"ann@example.com", idOf(desk), 4096, Had::byAnotherDevice},
                 {"cem@example.com", idOf(cemsPhone), 4096, Had::byNobody}});
    write({"cem@example.com", "ann@example.com", "bob@example.com"});
    EXPECT_EQ(ann.take(report), (Texts{"unknown destination", "sent", "sent"}));
    EXPECT_EQ(bob.take(message), Texts{"new"});
}

TEST_F(MessagesAfterMonths, ForPhonesThatWereReplacedGiveWayWhenAllIsFull) {
    std::vector<Waiting> all{{"cem@example.com", idOf(cemsPhone), 10, Had::byNobody}};
    // Sixteen devices with 4096 letters each make 65,536, and Cem's ten come on top.
    for (const std::string& replaced : numbers(16))
        all.push_back({"bob@example.com", replaced, 4096, Had::byAnotherDevice});
    stopAndKeep(all);
    write({"cem@example.com", "ann@example.com", "bob@example.com"});
    sendToDesk({"to a device"});
    // Four were sent and three are reported. The one to a device waits for the desk, which is off;
    // for an address it is enough that the neighbourhood has the message.
    EXPECT_EQ(ann.take(report), Texts(3, "sent"));
    EXPECT_EQ(bob.take(message), Texts{"new"});
    // The spool stays almost full: only a few old letters made way, not all those of the replaced
    // phones.
    changeLetters([](const ether::Spool& spool, const auto&) { EXPECT_GT(spool.letters().size(), 65'500u); });
    desk.reboot();
    EXPECT_EQ(atDesk.take(message), (Texts{"new", "to a device"}));
    cemsPhone.reboot();
    TestCorrespondent cem(cemsPhone);
    cem.program.start();
    // Cem's ten old letters and the new one: those that nobody has had were not given up.
    EXPECT_EQ(cem.take(message).size(), 11u);
}

TEST_F(MessagesAfterMonths, ThatNobodyHasHadLeaveAWayToWhoeverIsThere) {
    std::vector<Waiting> all;
    // Eight addresses with 4096 letters each make 32,768 that nobody has had. Another of that
    // sort, for Cem's stopped phone, is turned away, while Bob's phone is on and still gets its
    // message.
    for (const char* lost : {"1", "2", "3", "4", "5", "6", "7", "8"})
        all.push_back({std::string(lost) + "@example.com", lost, 4096, Had::byNobody});
    stopAndKeep(all);
    write({"cem@example.com", "ann@example.com", "bob@example.com"});
    EXPECT_EQ(ann.take(report), (Texts{"unknown destination", "sent", "sent"}));
    EXPECT_EQ(bob.take(message), Texts{"new"});
}

TEST_F(Messages, ForAPersonOutlastTheSignOutOfTheDeviceThatTheyWaitFor) {
    TestDevice& bobsPhone = addDevice("Bob's", {.account = "bob@example.com"});
    TestCorrespondent bob(bobsPhone);
    // Cuts off only the messages service, so the phone itself stays on and can change its account.
    cut(bobsPhone, ether::ServiceID::messages);
    ASSERT_TRUE(ann.send("sent", {"bob@example.com"}, {}, ann.openTopic));
    EXPECT_EQ(ann.take(report), Texts{"sent"});
    // Neither a signed-out phone nor one under another account may be given Bob's message. It
    // waits until he signs in there again.
    for (const char* account : {"", "eve@example.com"}) {
        bobsPhone.setFact(facts::accountName, account);
        joinAll();
        EXPECT_EQ(bob.take(message), Texts{});
    }
    bobsPhone.setFact(facts::accountName, "bob@example.com");
    world.advance(1s);
    EXPECT_EQ(bob.take(message), Texts{"sent"});
}

TEST_F(Messages, OfAnAccountAreDroppedAtItsSignOut) {
    EXPECT_TRUE(
        atDesk.send("for Ann", {TestCorrespondent::destinationOf(phone)}, {{QDNSendMessageOptionNonWakingKey, true}}));
    // Keeps the message from the desk in the phone's inbox, so the sign-out meets one message that
    // has come in and one that has not yet gone out.
    const Subscription hold = ann.program.run(QDNService::holdDelivery);
    world.settle();
    cut(desk);
    sendToDesk({"from Ann"});
    world.settle();
    phone.setFact(facts::accountName, "");
    EXPECT_EQ(ann.take(report), Texts{"signed out"});
    world.advance(1s);
    EXPECT_FALSE(courierOf(phone).running());

    phone.setFact(facts::accountName, "ann@example.com");
    joinAll();
    // The hold ends with the old life, so a message left in the inbox would be heard now.
    ann.program.restart();
    EXPECT_EQ(ann.take(message).size() + atDesk.take(message).size(), 0u);
}

TEST_F(Messages, ThatWaitOutlastANewAccountServer) {
    TestDevice& bobsPhone = addDevice("Bob's", {.account = "bob@example.com"});
    TestCorrespondent bob(bobsPhone);
    EXPECT_TRUE(bob.send("from Bob", {"ann@example.com"}, {{QDNSendMessageOptionNonWakingKey, true}}, ann.openTopic));
    const Subscription hold = ann.program.run(QDNService::holdDelivery);
    world.advance(1s);
    cut(phone);
    EXPECT_TRUE(ann.send("from Ann", {"bob@example.com"}, {}, ann.openTopic));
    world.settle();
    // Only the identifier changes and the name stays. This must not count as a sign-out, so both
    // the held message and the one that has not yet gone survive.
    phone.setFact(facts::accountIdentifier, "given by a server");
    ann.program.restart();
    EXPECT_EQ(ann.take(message), Texts{"from Bob"});
    joinAll();
    EXPECT_EQ(ann.take(report), Texts{"sent"});
    EXPECT_EQ(bob.take(message), Texts{"from Ann"});
}

TEST_F(Messages, StartNothingOnADeviceWithoutAnAccount) {
    TestDevice& lonely = addDevice("Lonely");
    TestCorrespondent(lonely).program.start();
    world.advance(1min);
    // Without an account or a pairing the courier has nothing to do. Having started once, it must
    // not be started again within the minute.
    EXPECT_EQ(courierOf(lonely).starts(), 1);
}

TEST_F(Messages, ServerBagsAreReadAtEachCall) {
    const auto read = [&](int type) {
        return phone.run([=] { return QDNServerBag::sharedInstanceForBagType(type).objectForKey("limit"); });
    };
    phone.setFact(facts::serverBags, Dictionary{{"1", Dictionary{{"limit", 7}}}});
    // The fact holds only the bag "1"; the absent "0" reads as empty and gives null.
    EXPECT_TRUE(read(0).isNull());
    EXPECT_EQ(read(1).to<int>(), 7);
}

}  // namespace
