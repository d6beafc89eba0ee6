/*
 * Plays a random run of sends, crashes, cut routes, keychain changes and disk troubles among three
 * devices of one account, then checks what became of the messages. A send is entered in sent_, its
 * index begins its text, and its identifier links it to the events that the correspondents
 * collect. While things go wrong, the run notes where and when an outcome may be lost or repeated,
 * and the judging allows for that. The steps come first, then mend(), then the judging, and last
 * afterwards(), which clears the events and compares the neighbourhood with one that had no
 * trouble.
 */
#include "tests/neighbourhood/MessageRun.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/ether/Spool.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Text.h"

namespace {

using Kind = TestCorrespondent::Event::Kind;

constexpr int stepCount = 60;
constexpr std::uint64_t sizeMax = 100'000;
constexpr Duration restartLimit = 61s;  // the launcher's longest delay

Dictionary itemNamed(const std::string& name) {
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrAccount, name},
            {kKeychainAttrSynchronizable, true}};
}

Value itemsOf(TestDevice& device, const std::string& name) {
    Dictionary query = itemNamed(name);
    query.merge({{kKeychainReturnAttributes, true}, {kKeychainReturnData, true}});
    Value found;
    KeychainItems(device.device).copyMatching(query, &found);
    return found;
}

}  // namespace

MessageRun::MessageRun(std::uint64_t seed, std::map<std::string, int>& reached)
    : TestNeighbourhood(seed), dice_(seed), reached_(reached) {
    for (const char* name : {"Phone", "Desk", "Sofa"}) {
        TestCorrespondent& person =
            people_.emplace_back(*devices_.emplace_back(&addDevice(name, {.account = "ann@example.com"})));
        person.onEachMessage([this, &person] {
            // stoul stops at the first character that is no digit, so the padding of a large text
            // does no harm: "17..." gives 17.
            const Sent& sent = sent_.at(std::stoul(person.events().back().text));
            // Only the main recipient's first hearing may be put off or crash it; otherwise each
            // redelivery would do so again.
            if (&person != &people_[sent.to] || eventsAbout(sent, Kind::message).size() > 1) return;
            if (sent.isPutOff) person.service(sent.topic).notNow(fromSeconds(dice_.below(20)));
            if (!sent.crashesItsReader) return;
            // Noted before the exit with the exact instant, which mayBeForgotten() compares with
            // courierd's kills.
            readerCrashes_.emplace(sent.to, world.engine.now());
            Program::current().exit(1);
        });
    }
    misfortunes_.emplace(world, std::vector{facts::radioTopic});
    misfortunes_->alsoHit(ether.stateFolder, [this] { ether.kill(); });
}

void MessageRun::play() {
    for (int count = 0; count < stepCount; ++count) step();
    mend();
    for (std::size_t number = 0; number < sent_.size(); ++number) judge(number);
    for (std::size_t device = 0; device < devices_.size(); ++device) judgeOrder(device);
    EXPECT_EQ(afterwards(), afterwardsInAKindWorld());
}

void MessageRun::step() {
    // Of a hundred: 50 sends, 10 keychain changes, 15 route changes, 13 kills, 4 misfortunes, and
    // 8 times only the clock moves.
    const std::uint64_t what = dice_.below(100);
    if (what < 50)
        send();
    else if (what < 60)
        changeKeychain();
    else if (what < 75)
        changeRoutes();
    else if (what < 88)
        kill();
    else if (what < 92)
        strike();
    else
        world.advance(chance(50) ? 300ms : 4s);
}

// So that the next thing may happen at any point of a message's way.
void MessageRun::letSomeTasksRun() {
    for (std::uint64_t turns = dice_.below(30); turns > 0; --turns) ether.inside([](auto&) {});
}

// Enters the message in sent_ first, then sends it from a task in the sender's program. The entry
// stays even if the program is not running or dies before the task, because the indexes must match
// the texts; without a life set, judge() passes it over.
void MessageRun::send() {
    // The order matters: judgeOrder() compares these indexes and takes a higher one as asking more
    // of its route. Index 0 is drawn 60 times in 100, 1 and 2 are drawn 20 times each.
    constexpr std::string_view routeKeys[] = {QDNSendMessageOptionExpectsPeerResponseKey,
                                              QDNSendMessageOptionLocalDeliveryKey,
                                              QDNSendMessageOptionRequireBluetoothKey};
    constexpr double timeouts[] = {1, 7, 3600, 3600};
    const std::size_t from = anyDevice();
    const double timeout = timeouts[dice_.below(std::size(timeouts))];
    TestCorrespondent& sender = people_[from];
    sender.program.start();
    Sent sent{.from = from,
              .to = anyBut(from),
              .identifier = dice_.uuid().text(),
              .topic = chance(70) ? sender.topic : sender.openTopic,
              .queueOne = chance(25) ? "state" : "",
              .route = chance(60) ? 0 : 1 + chance(50),
              .wantsReceipt = chance(40),
              .fireAndForget = chance(12),
              .nonWaking = chance(15),
              .crashesItsReader = chance(4),
              .isPutOff = chance(4),
              .toBoth = chance(10),
              .deadline = world.engine.now() + fromSeconds(timeout)};
    const Dictionary options{{QDNSendMessageOptionUUIDKey, sent.identifier},
                             {QDNSendMessageOptionTimeoutKey, timeout},
                             {QDNSendMessageOptionQueueOneIdentifierKey, sent.queueOne},
                             {routeKeys[sent.route], true},
                             {QDNSendMessageOptionWantsClientAcknowledgementKey, sent.wantsReceipt},
                             {QDNSendMessageOptionFireAndForgetKey, sent.fireAndForget},
                             {QDNSendMessageOptionNonWakingKey, sent.nonWaking}};
    const std::string more(chance(10) ? dice_.below(sizeMax) : 0, '.');
    sent_.push_back(sent);
    if (!sender.program.running()) return;
    // Takes the number and not a reference, as further messages may be entered before the task
    // runs.
    sender.program.program().mainQueue->async([this, &sender, options, more, number = sent_.size() - 1] {
        Sent& own = sent_[number];
        own.life = sender.lives();
        own.time = world.engine.now();
        QDNService::Destinations destinations{sender.destinationOf(*devices_[own.to])};
        if (own.toBoth) destinations.push_back(sender.destinationOf(*devices_[otherThan(own.from, own.to)]));
        const QDNProtobuf protobuf{toBytes(std::to_string(number) + more)};
        // Refused at once, so there is no outcome to judge.
        if (!sender.service(own.topic).sendProtobuf(protobuf, destinations, 300, options)) own.life = 0;
    });
    letSomeTasksRun();
}

void MessageRun::changeKeychain() {
    const std::string name = std::to_string(dice_.below(3));
    // 0 and 1 lock the device, 2 and 3 unlock it, 4 deletes, and 5 to 9 write. With three names
    // for three devices, changes to the same item often meet.
    const std::uint64_t what = dice_.below(10);
    const Bytes data = dice_.bytes(4);
    devices_[anyDevice()]->run([&] {
        if (what < 4) {
            const testDisk::Spared spared;
            return *(what < 2 ? DeviceLock().lock() : DeviceLock().unlockUnchecked());
        }
        if (what < 5) return void(KeychainItemDelete(itemNamed(name)));
        Dictionary item = itemNamed(name);
        item[kKeychainValueData] = data;
        if (KeychainItemUpdate(itemNamed(name), {{kKeychainValueData, data}}) != 0) KeychainItemAdd(item);
    });
}

void MessageRun::changeRoutes() {
    constexpr double distances[] = {1, 50, 200};
    const std::size_t one = anyDevice();
    TestDevice &a = *devices_[one], &b = *devices_[anyBut(one)];
    switch (dice_.below(8)) {
        case 0: return cut(a);
        case 1: return cut(a, b);
        case 2: return a.setFact(facts::wifi, chance(60));
        case 3: return a.setFact(facts::bluetooth, chance(60));
        case 4:
        case 5: return setDistance(a, b, distances[dice_.below(std::size(distances))]);
        default: return joinAll();
    }
}

// Numbers 0 to 2 kill a program, 3 to 5 etherd, 6 to 8 courierd, and 9 cuts a device's power.
// Except after the first, sends without a report may be marked as disturbed: with etherd those of
// all devices, otherwise the victim's. It takes fire and forget or a deadline within 61 s: at
// second 100, one due at 107 is marked, one due at 3700 is not.
void MessageRun::kill() {
    const std::size_t one = anyDevice();
    const std::uint64_t whom = dice_.below(10);
    if (whom < 3) return people_[one].program.kill();

    // Outcomes that are under way may be lost, and those that fall due until the victim is back.
    for (Sent& sent : sent_)
        if (eventsAbout(sent, Kind::report).empty() && (whom < 6 || sent.from == one))
            sent.disturbed |= sent.fireAndForget || sent.deadline < world.engine.now() + restartLimit;
    if (whom < 6) return ether.kill();
    if (whom < 9) {
        courierKills_.emplace(one, world.engine.now());
        return courierOf(*devices_[one]).kill();
    }

    // A loss of power takes with it what has not reached the disk.
    courierOf(*devices_[one]).start();
    world.advance(1s);
    devices_[one]->reboot();
}

// What was sent or heard in the last moment may be lost with the power.
void MessageRun::strike() {
    // A courierd that is waiting to be restarted could write nothing in the second below.
    for (const TestDevice* device : devices_) courierOf(*device).start();
    noteDisturbance();  // the end of an earlier misfortune disturbs too
    world.advance(1s);  // until it is written at all
    misfortunes_->waitForDisks();
    misfortunes_->strike();
}

void MessageRun::noteDisturbance() {
    for (Sent& sent : sent_) sent.disturbed |= eventsAbout(sent, Kind::report).empty();
}

void MessageRun::mend() {
    noteDisturbance();
    misfortunes_->endAll();
    joinAll();
    for (std::size_t one = 0; one < devices_.size(); ++one) {
        TestDevice& device = *devices_[one];
        // Three devices in a ring, 0-1, 1-2 and 2-0, make every pair 1 apart.
        setDistance(device, *devices_[(one + 1) % devices_.size()], 1);
        device.setFact(facts::wifi, true);
        device.setFact(facts::bluetooth, true);
        device.run([] { *DeviceLock().unlockUnchecked(); });
    }
    world.advance(10min);

    // What wakes its program has been given to it by now; the rest needs one that runs.
    for (const Sent& sent : sent_) {
        // Left out are messages that do not wake a program and those a later one may have
        // replaced.
        const auto reports = eventsAbout(sent, Kind::report);
        if (!reports.empty() && reports[0]->text == "sent" && !sent.nonWaking && sent.queueOne.empty()) {
            EXPECT_FALSE(eventsAbout(sent, Kind::message).empty()) << "no program was started for " << sent.identifier;
        }
    }
    // A reader may crash on a message or put one off for up to 19 s, so it is started again and
    // given time in several rounds.
    for (int round = 0; round < 4; ++round) {
        for (TestCorrespondent& person : people_) person.program.start();
        world.advance(2min);
    }
}

// Messages are looked up with the main recipient, reports and receipts with the sender; what the
// second recipient of toBoth hears is not here. The pointers lead into the event lists and do not
// survive their clearing.
std::vector<const MessageRun::Event*> MessageRun::eventsAbout(const Sent& sent, Kind kind) {
    std::vector<const Event*> found;
    for (const Event& event : people_[kind == Kind::message ? sent.to : sent.from].events())
        if (event.kind == kind && event.identifier == sent.identifier) found.push_back(&event);
    return found;
}

bool MessageRun::mayBeForgotten(std::size_t device, Instant when) const {
    // A repeat is excused if the device's disk was in trouble, or if its reader crashed and its
    // courierd was killed at exactly the same instant.
    const std::pair moment(device, when);
    return misfortunes_->wasDiskTroubled(*devices_[device], when) ||
           (readerCrashes_.contains(moment) && courierKills_.contains(moment));
}

void MessageRun::judge(std::size_t number) {
    const Sent& sent = sent_[number];
    if (sent.life == 0) return;
    SCOPED_TRACE("message " + std::to_string(number) + " of " + devices_[sent.from]->name + "'s life " +
                 std::to_string(sent.life) + " to " + devices_[sent.to]->name);
    const auto reports = eventsAbout(sent, Kind::report), receipts = eventsAbout(sent, Kind::receipt),
               given = eventsAbout(sent, Kind::message);
    const auto mayComeAgain = [&](const std::vector<const Event*>& events, std::size_t device) {
        return std::ranges::count_if(events, [&](const Event* event) { return mayBeForgotten(device, event->time); });
    };
    // Silence is accepted only if the sender's disk was troubled when it sent and its program has
    // started anew since.
    if (reports.empty() && mayBeForgotten(sent.from, sent.time) && people_[sent.from].lives() > sent.life) return;
    ASSERT_FALSE(reports.empty());
    EXPECT_LE(reports.size(), 1u + mayComeAgain(reports, sent.from));
    const Event& report = *reports[0];
    ++reached_[report.text];
    if (report.life == sent.life)
        EXPECT_LE(report.time, sent.deadline);
    else
        ++reached_["reported to a later life"];

    // A later message of the same sender, topic and queue-one identifier to this recipient takes
    // the place of this one, which then need not be heard even if it was reported as sent.
    const bool superseded =
        !sent.queueOne.empty() && std::any_of(sent_.begin() + number + 1, sent_.end(), [&](const Sent& later) {
            return later.queueOne == sent.queueOne && later.from == sent.from && later.goesTo(sent.to) &&
                   later.topic == sent.topic;
        });
    // A message reported as failed must not have been heard, unless a disturbance or a forgotten
    // report explains it; "replaced" has no such excuse.
    if (report.text == "sent")
        EXPECT_TRUE(!given.empty() || superseded);
    else
        EXPECT_TRUE(given.empty() ||
                    ((sent.disturbed || mayComeAgain(reports, sent.from)) && report.text != "replaced"))
            << report.text;
    EXPECT_TRUE(report.text != "replaced" || superseded);
    EXPECT_TRUE(report.text != "no route" || sent.fireAndForget);
    // A clock that is set ahead is like a sleep.
    EXPECT_TRUE(report.text != "timed out" || report.time >= sent.deadline || sent.disturbed);

    EXPECT_LE(given.size(), sent.hearings() + mayComeAgain(given, sent.to));
    if (given.size() > 1) ++reached_["seen twice after a crash"];
    if (!given.empty()) ++reached_[given[0]->context.fromServerStorage ? "from storage" : "at once"];

    // The second recipient can be held to its copy only if the deadline is still ahead and no
    // clock was wrong; otherwise the copy may have run out unheard.
    const bool hadTime = sent.deadline > world.engine.now() && !misfortunes_->counts.contains("wrong clock");
    if (sent.toBoth && report.text == "sent" && hadTime && !sent.fireAndForget && sent.queueOne.empty()) {
        EXPECT_TRUE(
            std::ranges::count(people_[otherThan(sent.from, sent.to)].events(), sent.identifier, &Event::identifier));
    }
    const bool isRead = given.size() >= sent.hearings();
    // Where something may be repeated, the count of receipts proves nothing. Otherwise there is
    // exactly one if it was asked for, the message was sent, and it was heard as often as
    // hearings() says; else none.
    if (!mayComeAgain(given, sent.to) && !mayComeAgain(reports, sent.from) && !mayComeAgain(receipts, sent.from)) {
        EXPECT_EQ(receipts.size(), sent.wantsReceipt && report.text == "sent" && isRead ? 1u : 0u);
    }
    if (receipts.empty()) return;
    ++reached_["receipt"];
    EXPECT_LT(&report, receipts[0]);
}

// Only one that asks for more of its route may be passed, or one that waits behind another of its topic.
void MessageRun::judgeOrder(std::size_t device) {
    // Numbers in the order in which this device first heard them; a repeat is skipped, as it says
    // nothing about order.
    std::vector<std::size_t> before;
    for (const Event& event : people_[device].events()) {
        if (event.kind != Kind::message) continue;
        const std::size_t number = std::stoul(event.text);
        const Sent& sent = sent_.at(number);
        if (std::ranges::count(before, number)) continue;
        EXPECT_TRUE(sent.goesTo(device));
        EXPECT_EQ(event.fromID, TestCorrespondent::destinationOf(*devices_[sent.from]));
        const bool hasWaited = std::ranges::any_of(
            before, [&](std::size_t other) { return sent_[other].isPutOff && sent_[other].topic == sent.topic; });
        // If 6 was heard before 4 from the same sender, 4 must have the higher route: 6 with route
        // 0 may pass 4 with route 2, but not 4 with route 0. After a put-off message of this
        // topic, only those of its own topic are compared.
        for (const std::size_t other : before)
            EXPECT_FALSE(other > number && sent_[other].from == sent.from && sent_[other].route >= sent.route &&
                         (!hasWaited || sent_[other].topic == sent.topic))
                << other << " has passed " << number;
        before.push_back(number);
    }
}

// What is left of all that has happened, and how everybody hears from everybody once more.
std::vector<std::string> MessageRun::afterwards() {
    // The lines are compared with those of the kind world, so they must not hold anything that
    // depends on the seed.
    std::vector<std::string> seen{
        formatText("%d letters are left in the neighbourhood", lettersLeftIn(ether.stateFolder))};
    const auto compareKeychains = [&](const std::string& item) {
        // The first device is the yardstick. An item missing everywhere gives the same lines as
        // one synced everywhere, so only disagreement between devices shows.
        const Value first = itemsOf(*devices_[0], item);
        for (TestDevice* device : devices_)
            seen.push_back(
                formatText("%s has the item %s as the first: %s", device->name, item, itemsOf(*device, item) == first));
        return !first.isNull();
    };
    for (const char* item : {"0", "1", "2"})
        if (compareKeychains(item)) ++reached_["synced item"];

    for (TestCorrespondent& person : people_) {
        person.events().clear();
        // The handler reads a number from each text and would throw on "from Phone".
        person.onEachMessage(nullptr);
    }
    for (TestCorrespondent& from : people_)
        for (const TestDevice* to : devices_)
            if (to != &from.program.device) {
                EXPECT_TRUE(from.send("from " + from.program.device.name, {from.destinationOf(*to)},
                                      {{QDNSendMessageOptionWantsClientAcknowledgementKey, true}}));
            }
    Dictionary item = itemNamed("once more");
    item[kKeychainValueData] = toBytes("new");
    seen.push_back(formatText("the keychain answers %d", devices_[0]->run([&] { return KeychainItemAdd(item); })));
    world.advance(1min);

    compareKeychains("once more");
    for (TestCorrespondent& person : people_) {
        const std::string& name = person.program.device.name;
        // A set, as the order of arrival may differ from run to run; the number of events has its
        // own line, where a repeat shows.
        std::set<std::string> heard;
        for (const Event& event : person.events()) heard.insert(formatText("%s hears: %s", name, event.text));
        seen.insert(seen.end(), heard.begin(), heard.end());
        seen.push_back(formatText("%s hears %d things", name, person.events().size()));
        for (const QDNDevice& device : person.program.run([&] { return person.service().devices(); }))
            seen.push_back(formatText("%s sees %s, nearby: %s, connected: %s", name, device.name, device.isNearby,
                                      device.isConnected));
        seen.push_back(formatText("%d letters are left on %s",
                                  lettersLeftIn(person.program.device.device.libraryFolder() / "Courier"), name));
    }
    return seen;
}

// Made once for all runs, on first use: a run with seed 0 that takes no steps, only mend() and
// afterwards(). It counts into a map of its own, so that the caller's counts show real runs only.
const std::vector<std::string>& MessageRun::afterwardsInAKindWorld() {
    static const std::vector<std::string> seen = [] {
        std::map<std::string, int> uncounted;
        MessageRun kind(0, uncounted);
        kind.mend();
        return kind.afterwards();
    }();
    return seen;
}

// But for sends whose receipt may never come, since the message was replaced before a program had it.
std::size_t MessageRun::lettersLeftIn(const Path& folder) {
    // Counts in a copy, since the folder's owner may have the spool open. The copy is opened on
    // the first device, whose run() makes it the current one.
    const Path copy = folder.native() + ".copy";
    std::filesystem::copy(folder, copy, std::filesystem::copy_options::recursive);
    const std::size_t count = devices_[0]->run([&] {
        const ether::Storage storage(Device::current(), copy);
        const auto spool = *ether::Spool::open(storage, "messages", sql::Durability::late);
        return spool->letters().size() - spool->count(ether::Letter::Stage::awaitingReceipt);
    });
    remove_all(copy);
    return count;
}
