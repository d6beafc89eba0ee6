#include "tests/conversations/ConversationRun.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/chatterbase/DaemonFacts.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Text.h"

namespace {
constexpr int stepCount = 50;
constexpr const char* room = "chatOfBoth";
}  // namespace

ConversationRun::ConversationRun(std::uint64_t seed, std::map<std::string, int>& reached)
    : TestConversations(seed),
      dice_(seed),
      reached_(reached),
      misfortunes_(world, {facts::radioTopic, facts::managedTopic, facts::messagingDaemonTopic}) {
    misfortunes_.alsoHit(ether.stateFolder, [this] { ether.kill(); });
    for (const auto& [device, number] :
         {std::pair(&ann, annsNumber), std::pair(&annsOther, annsNumber), std::pair(&bob, bobsNumber)}) {
        device->setFact(facts::accountPhones, Array{number});
        device->setPreference(messagingDaemonIdentifier, "DowngradeSeconds", 2);
        device->setPreference(kCHBTextAppBundleIdentifier, keepMessageForDaysKey, 30);  // whatever the clocks show
    }
    join(ann, room, {bobsAddress});
    say(ann, room, "first");
}

void ConversationRun::play() {
    for (int count = 0; count < stepCount; ++count) step();
    mend();
    noteWhatWasTold();
    for (const Said& said : said_) judge(said);
    for (TestDevice* device : devices_) {
        judgeOrder(*device);
        for (const std::string& guid : toldAsDeleted_[device->name]) {
            EXPECT_EQ(stored(*device, guid), IMItem()) << guid << " is back on " << device->name;
            ++reached_["deleted"];
        }
        reached_["switched store"] += device->log->contains("notifying parleyd to rebuild chats");
        reached_["full disk"] += device->log->contains("cannot be written");
    }
    // The unprotected file cannot know what the real store has, and had no time to acknowledge.
    for (const auto& [where, times] : timesToldAsReceived_)
        EXPECT_LE(times, 1 + lockedStarts_[where.first]) << where.first << ", " << where.second;
    EXPECT_EQ(afterwards(), afterwardsInAKindWorld());
}

// None while its daemon is down: a request would wait for that, and be lost with the next kill.
TestListener* ConversationRun::readyApp(TestDevice& device) {
    TestListener* listener = &app(device);
    if (!std::ranges::count(listeners_, listener)) listeners_.push_back(listener);
    return parleydOf(device).running() ? listener : nullptr;
}

void ConversationRun::step() {
    const std::uint64_t what = dice_.below(100);
    if (what < 45)
        send();
    else if (what < 57)
        readOrDelete();
    else if (what < 72)
        disturb();
    else if (what < 82)
        kill();
    else if (what < 87)
        startLockedOrUnlock();
    else if (what < 94)
        strike();
    else
        world.advance(chance(60) ? 3s : 70s);
}

// So that the next thing may happen at any point of a message's way.
void ConversationRun::letSomeTasksRun() {
    for (std::uint64_t turns = dice_.below(40); turns > 0; --turns) ether.inside([](auto&) {});
}

void ConversationRun::send() {
    TestDevice& from = anyDevice();
    const bool isBob = &from == &bob, bySMS = &from != &annsOther && chance(20);
    const bool toNumber = bySMS || (&from != &annsOther && chance(30));
    const std::string to = toNumber     ? (isBob ? annsNumber : bobsNumber)
                           : chance(25) ? room
                           : isBob      ? annsAddress
                                        : bobsAddress;
    const bool repeats = !said_.empty() && said_.back().life == lockedStarts_[said_.back().from->name] && chance(15);
    const std::string guid = std::to_string(said_.size());
    const Said said = repeats ? said_.back()
                              : Said{&from,
                                     guid,
                                     to,
                                     bySMS ? smsServiceName : quilletServiceName,
                                     chance(30) ? "the file of " + guid : "",
                                     lockedStarts_[from.name],
                                     world.engine.now()};
    TestListener* listener = readyApp(*said.from);
    if (!listener) return;
    if (!repeats) said_.push_back(said);
    IMItem message{.text = said.guid};
    if (!said.file.empty()) attach(*listener, message.fileTransferGUIDs.emplace_back(said.file), said.file);
    const Task post = [&] { listener->post(sendRequest, sendArguments(*said.from, said.to, message, said.service)); };
    chance(30) ? whileStoreIsHeld(*said.from, post) : post();
    letSomeTasksRun();
    if (chance(20)) kill();
    if (!said.file.empty() && chance(40)) killHelpers();
}

void ConversationRun::readOrDelete() {
    TestDevice& device = anyDevice();
    TestListener* listener = readyApp(device);
    if (!listener || said_.empty()) return;
    const std::string guid = said_[said_.size() - 1 - dice_.below(std::min<std::size_t>(said_.size(), 4))].guid;
    if (chance(50)) {
        listener->post("markReadForMessageGUID:", {guid});
    } else {
        askedToDelete_[accountOf(device)].insert(guid);
        whileStoreIsHeld(device, [&] { listener->post("deleteMessageWithGUIDs:queryID:", {Array{guid}, {}}); });
    }
    letSomeTasksRun();
}

void ConversationRun::disturb() {
    TestDevice& device = anyDevice();
    switch (dice_.below(8)) {
        case 0: return cut(device);
        case 1: return device.setFact(facts::wifi, chance(50));
        case 2: return device.setFact(facts::airplaneMode, chance(40));
        case 3: return setDiskFull(device, true);
        case 4:
        case 5:
            for (TestDevice* each : devices_) setDiskFull(*each, false);
            return;
        default: return joinAll();
    }
}

void ConversationRun::kill() {
    TestDevice& device = anyDevice();
    switch (dice_.below(8)) {
        case 0: return ether.kill();
        case 1: return courierOf(device).kill();
        case 2: return device.reboot();
        case 3:  // between the next commit and whatever follows it: the acknowledgement, or the posting
            parleydOf(device).start();
            if (!parleydOf(device).running()) return;  // its earlier life still waits for a lock
            return inDaemon(device, [this](IMDaemon& daemon) {
                daemon.hub.handled = [this](const IMItem& item, const IMDChat&) {
                    ++reached_[item.isUnsent() ? "killed before posting" : "killed before acknowledging"];
                    Program::current().exit(1);
                };
            });
        default: return parleydOf(device).kill();
    }
}

void ConversationRun::startLockedOrUnlock() {
    const auto locked =
        std::ranges::find_if(devices_, [](TestDevice* each) { return !Facts(each->device).isUnlocked(); });
    if (locked != devices_.end()) {
        TestProgram& user = (*locked)->client();
        user.run([] {
            const testDisk::Spared spared;
            *Facts().set(facts::lockState, facts::bagUnlocked);
        });
        letSomeTasksRun();
        if (chance(50)) chance(50) ? parleydOf(**locked).kill() : killHelpers();
        return;
    }
    TestDevice& device = anyDevice();
    device.setFact(facts::lockState, facts::bagLocked);
    device.reboot();
    ++lockedStarts_[device.name];
}

void ConversationRun::strike() {
    const int powerCuts = misfortunes_.counts["power cut"];
    misfortunes_.strike();
    if (misfortunes_.counts["power cut"] == powerCuts) return;
    for (const TestDevice* device : devices_)
        if (!Facts(device->device).wasUnlockedSinceBoot()) ++lockedStarts_[device->name];
}

// Another program may have the lock for a moment. Then all others wait for it, and nothing is refused.
void ConversationRun::whileStoreIsHeld(const TestDevice& device, const Task& action) {
    const Path file = StoreFile::pathOn(device.device);
    if (!exists(file)) return action();
    const testDisk::Spared spared;
    *sql::Database::open(file, {})->transaction(sql::Database::Access::write, [&]() -> Result<void> {
        action();
        world.advance(100ms);
        return {};
    });
}

void ConversationRun::killHelpers() {
    TestDevice& device = anyDevice();
    for (const auto& [identifier, helper] : helpersOf(device)) {
        reached_["helper killed"] += helper->running();
        if (helper->running()) helper->kill();
    }
}

// Nobody starts a daemon from here on: no client is left.
void ConversationRun::mend() {
    mendedAt_ = world.engine.now();
    misfortunes_.endAll();
    for (TestListener* listener : listeners_) listener->leave();
    app(ann).leave();
    joinAll();
    for (TestDevice* device : devices_) {
        setDiskFull(*device, false);
        device->setFact(facts::lockState, facts::bagUnlocked);
        device->setFact(facts::wifi, true);
        device->setFact(facts::airplaneMode, false);
    }
    world.advance(20min);
}

void ConversationRun::noteWhatWasTold() {
    for (const TestListener* listener : listeners_)
        for (const auto& [name, arguments] : listener->heard) {
            const std::string& device = listener->program.device.name;
            if (name.starts_with("historicalMessageGUIDsDeleted:"))
                for (const std::string& guid : textsIn(arguments.front())) toldAsDeleted_[device].insert(guid);
            if (name.ends_with("messageSent:")) toldAsSent_.insert(unarchive<IMItem>(arguments.back())->guid);
            if (name.ends_with("messageReceived:"))
                ++timesToldAsReceived_[{device, unarchive<IMItem>(arguments.back())->guid}];
        }
}

bool ConversationRun::mayBeDeleted(const TestDevice& device, const std::string& guid) const {
    const auto asked = askedToDelete_.find(accountOf(device));
    return asked != askedToDelete_.end() && asked->second.contains(guid);
}

void ConversationRun::judge(const Said& said) {
    SCOPED_TRACE("message " + said.guid + " of " + said.from->name + " to " + said.to);
    const IMItem own = stored(*said.from, said.guid);
    const bool wasTaken = !own.guid.empty(), wasToldAsSent = toldAsSent_.contains(said.guid);
    if (own.error == SendError::attachment) return void(++reached_["file failed"]);  // it is the user's to send again
    // One that has waited for 15 minutes is given up, and what is tried again may take three of them.
    if (own.error == SendError::timedOut && mendedAt_ - said.at > 12min) return void(++reached_["given up"]);
    if (wasTaken) {
        EXPECT_TRUE(own.isSent()) << own.description();
    }
    if (!wasTaken && mayBeDeleted(*said.from, said.guid) && !wasToldAsSent) return;
    ++reached_[!wasTaken && !wasToldAsSent ? "never taken" : wasToldAsSent ? "told as sent" : "sent by itself"];
    reached_["fell back"] += own.has(messageFlag::downgraded);
    reached_["read"] += own.timeRead != 0;

    for (const TestDevice* device : devices_) {
        const bool isReached = said.service == quilletServiceName || device != &annsOther;
        const bool mayHaveFallenBack = own.service == smsServiceName || (!wasTaken && said.to.starts_with('+'));
        if (mayBeDeleted(*device, said.guid) || (isReached && device == &annsOther && mayHaveFallenBack)) continue;
        EXPECT_EQ(stored(*device, said.guid).text, isReached && (wasTaken || wasToldAsSent) ? said.guid : "")
            << device->name;
        if (said.file.empty() || stored(*device, said.guid).guid.empty()) continue;
        EXPECT_EQ(fileOf(*device, said.guid), said.file) << device->name;
        ++reached_[said.service == smsServiceName ? "MMS" : "attachment"];
    }
}

// Of one device's messages to one chat, that have gone the same way. What waits for an unlock is overtaken.
void ConversationRun::judgeOrder(const TestDevice& device) {
    std::map<std::tuple<const TestDevice*, std::string, std::string, int>, int> latest;
    for (const IMItem& item : itemsOn(device)) {
        if (item.text == "first") continue;
        const int number = std::stoi(item.text);
        const Said& said = said_.at(number);
        const auto before = latest.try_emplace({said.from, said.to, said.service + item.service, said.life}, -1).first;
        EXPECT_LT(std::exchange(before->second, number), number) << "on " << device.name;
    }
}

// What is left of all that has happened, and how everybody writes, hears and reads once more.
std::string ConversationRun::afterwards() {
    Texts seen;
    describeRest(seen);
    const struct {
        TestDevice* from;
        const char *to, *service;
    } messages[] = {{&ann, bobsAddress, quilletServiceName},
                    {&ann, bobsNumber, smsServiceName},
                    {&annsOther, bobsAddress, quilletServiceName},
                    {&annsOther, room, quilletServiceName},
                    {&bob, annsAddress, quilletServiceName},
                    {&bob, annsNumber, quilletServiceName},
                    {&bob, annsNumber, smsServiceName},
                    {&bob, room, quilletServiceName}};
    Texts texts;
    for (const auto& [from, to, service] : messages) {
        IMItem message{.text = formatText("%s to %s on %s", from->name, to, service)};
        texts.push_back(message.text);
        attach(app(*from), message.fileTransferGUIDs.emplace_back("the file of " + message.text), message.text);
        app(*from).request(sendRequest, sendArguments(*from, to, message, service));
    }
    world.advance(1min);

    for (TestDevice* device : devices_)
        for (const IMItem& item : itemsOn(*device))
            if (!item.isFromMe() && !item.timeRead) app(*device).request("markReadForMessageGUID:", {item.guid});
    world.advance(5min);
    for (const TestDevice* device : devices_) {
        seen.push_back(formatText("%s, unread: %d, notifications: %d", device->name,
                                  *Chatterstore(device->device).messages.unreadCount(),
                                  screenOf(*device).notifications().size()));
        for (const std::string& text : texts) {
            const IMItem item = stored(*device, text);
            std::string& line = seen.emplace_back(device->name + " has " + text + ":");
            for (const auto& [word, holds] : {std::pair(" nothing", item.guid.empty()),
                                              {" sent", item.isSent()},
                                              {" failed", item.error != SendError::none},
                                              {" delivered", item.timeDelivered != 0},
                                              {" read", item.timeRead != 0},
                                              {" with its file", fileOf(*device, text) == text}})
                if (holds) line += word;
        }
    }
    for (TestListener* listener : listeners_) listener->leave();
    for (TestDevice* device : devices_) app(*device).leave();
    world.advance(5min);
    describeRest(seen);
    return ::join(seen, "\n");
}

void ConversationRun::describeRest(Texts& seen) {
    for (TestDevice* device : devices_) {
        const std::string& name = device->name;
        seen.push_back(formatText("%s, a standing job: %s, a second store: %s, a locked one: %s", name,
                                  hasStandingJob(*device), unprotectedDatabaseExists(device->device),
                                  device->log->contains("database is locked")));
        for (const auto& [identifier, helper] : helpersOf(*device))
            if (helper->running()) seen.push_back(name + " runs " + identifier);
        for (const auto& [account, status] : inDaemon(*device, [](IMDaemon& daemon) {
                 std::map<std::string, LoginStatus> statuses;
                 for (const IMDServiceSession* session : daemon.hub.accounts.activeSessions())
                     statuses[session->account.accountID] = session->loginStatus();
                 return statuses;
             }))
            seen.push_back(formatText("%s, %s: %d", name, account, status));
    }
}

const std::string& ConversationRun::afterwardsInAKindWorld() {
    static const std::string seen = [] {
        std::map<std::string, int> uncounted;
        ConversationRun kind(0, uncounted);
        kind.mend();
        return kind.afterwards();
    }();
    return seen;
}
