/*
 * Plays a random history of one group from a seed and then checks what the simulated phones hold.
 * Each step lets one usable device act and then lets time pass; the run keeps its own account in
 * changes_ and messages_ beside what the phones store. While time passes, note() reads the phones
 * again and again, to learn when something was sent, who could have known of it, and what has
 * arrived. The judge methods replay changes_ in the order they were made and compare the result
 * with each phone's list, name and messages. They need every absence to be over first, so play()
 * waits before it judges.
 */
#include "tests/conversations/GroupRun.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"

namespace {

// About 15 in 100 steps pass 1 to 20 days, so 80 steps make some 12 long waits, or roughly four
// months, besides the time that ending the absences takes.
constexpr int stepCount = 80;
// Requests that add, remove or leave take the bare room, while renaming and every lookup in a
// store take the whole GUID, so the two must keep the same ending.
constexpr const char *room = "chatOfTheYear", *roomsGUID = "Quillet/43/chatOfTheYear";
constexpr Duration day = 24h;

}  // namespace

GroupRun::GroupRun(std::uint64_t seed, std::map<std::string, int>& reached)
    : TestConversations(seed), dice_(seed), reached_(reached) {
    // Ann alone starts with two devices. A device listed without a time keeps the default since,
    // which marks it as one of the first ones for judgeLists().
    people_ = {{"Ann", annsAddress, {{&ann}, {&annsOther}}}, {"Bob", bobsAddress, {{&bob}}}};
    for (const char* name : {"Cem", "Dora", "Eve"}) {
        const std::string address = lowerAscii(name) + "@example.com";
        people_.push_back({name, address, {{&addPhone(name, address)}}});
    }
    join(ann, room, {people_[1].address, people_[2].address});
    // The founders are entered as changes that are sent and over. So members() starts from places
    // 0, 1 and 2, wasInSince() takes them as known from now on, and noteSent() does not look for
    // an item with their empty GUID.
    for (const std::size_t member : {0, 1, 2})
        changes_.push_back({{&ann, "", world.engine.now(), world.engine.now(), true}, people_[member].address, true});
    // In a quarter of the runs Bob's clock is behind. His changes would then carry dates older
    // than others made before them, which is why step() replaces his changes with messages.
    if (chance(25)) bob.clock.setAhead(-3600);
    write(0, ann);
    pass(1s);
}

void GroupRun::play() {
    // Ending an absence can start another, as when a phone comes back locked, so the wait goes on
    // until the list is empty and not for a fixed time. Afterwards everybody has at least one
    // device, on which the front() calls below rely.
    for (int count = 0; count < stepCount; ++count) step();

    while (!absences_.empty()) pass(day);
    pass(day);
    // The first devices have to agree before anybody writes again; new phones are left out here,
    // since they may not have heard of the group yet.
    judgeLists(Devices::old);
    // A new phone knows the group once somebody has written there.
    for (int round = 0; round < 2; ++round)
        for (std::size_t who = 0; who < people_.size(); ++who) {
            // A phone without the group writes nothing, as write() finds no members there. If it
            // hears of the group from somebody later in the first round, it gets its turn in the
            // second.
            write(who, *devicesOf(who).front());
            pass(10s);
        }
    const auto knowsIt = [&](std::size_t who) { return !membersOn(who, *devicesOf(who).front()).empty(); };
    const People all = members();
    // When the first phone of each member has lost the group, nobody is left to tell the others.
    // That outcome is counted and ends the run without the remaining judgements.
    if (std::ranges::none_of(all, knowsIt)) return void(++reached_["nobody's phone knows it any more"]);
    judgeLists(Devices::all);
    for (std::size_t who = 0; who < people_.size(); ++who) judgeMessagesOf(who);
    judgeLastRound();
}

// The count goes by what alone, so anything that varies, such as an address or a message number,
// belongs in more; otherwise each event would get an entry of its own.
void GroupRun::tell(const TestDevice& device, const std::string& what, const std::string& more) {
    ++reached_[what];
    const std::string text = device.name + ": " + what + " " + more;
    log_.write({world.engine.wallTime(), "world", "group", logLevel::notice, text});
}

void GroupRun::step() {
    std::vector<std::pair<std::size_t, TestDevice*>> usable;
    // The draw is among devices and not people, so Ann is twice as likely to act while both of
    // hers are usable. Offline devices take part, and what they do waits until they are back.
    for (std::size_t who = 0; who < people_.size(); ++who)
        for (TestDevice* device : devicesOf(who))
            if (canBeUsed(*device)) usable.emplace_back(who, device);
    if (!usable.empty()) {
        const auto [who, device] = usable[dice_.below(usable.size())];
        const std::uint64_t what = dice_.below(100);
        const bool datesRightly = device->clock.ahead() == 0;  // else its changes may count as older than others
        // With a right clock the shares are 40 write, 21 add, 8 remove, 3 leave, 5 rename, 15
        // away, 4 lost and 4 corrected. With a wrong one, 0 to 76 and 96 to 99 all write, 81 in
        // 100, and just the absences and losses remain beside that.
        if (what < 40 || (!datesRightly && (what < 77 || what >= 96)))
            write(who, *device);
        else if (what < 61)
            add(who, *device);
        else if (what < 69)
            remove(who, *device);
        else if (what < 72)
            leave(who, *device);
        else if (what < 77)
            rename(who, *device);
        else if (what < 92)
            beAway(who, *device);
        else if (what < 96)
            loseOne(who);
        else
            correctAddress(who);
    }
    // Time passes even if nobody could act, so that absences come to their end.
    const std::uint64_t time = dice_.below(100);
    pass(time < 65 ? 1s : time < 85 ? 20min : (1 + dice_.below(20)) * day);
}

// Whoever is in the group can change it.
void GroupRun::change(TestDevice& device, const std::string& request, Array leading, Change change) {
    // These four fill the end of the request's name, from the chat ID to the account. The ID is
    // left empty, and the chat is named by its identifier and style. Renaming does not use them.
    leading.insert(leading.end(), {Value(), room, groupChatStyle, accountOf(device)});
    // A change that works leaves one new item on the device that made it. Its GUID is what
    // noteSent() later looks up; without a new item nothing is entered, or the run would expect a
    // change that did not happen.
    const std::size_t before = itemsOn(device).size();
    change.name.empty() ? app(device).request(request + ":identifier:style:account:", leading)
                        : app(device).request(request, {roomsGUID, change.name});
    const std::vector<IMItem> items = itemsOn(device);
    EXPECT_EQ(items.size(), before + 1) << device.name << " cannot " << request;
    if (items.size() == before) return;
    change.from = &device;
    change.guid = items.back().guid;
    change.at = world.engine.now();
    // The order of this list is the order in which the changes were made, also for those made
    // offline and sent much later. members(), name() and wasInSince() depend on it, as the latest
    // change is to win.
    changes_.push_back(change);
}

void GroupRun::write(std::size_t who, TestDevice& device) {
    const People members = membersOn(who, device);
    if (members.empty()) return;
    Message& message = messages_.emplace_back();
    message.from = &device;
    // Messages are numbered from 1 and carry their number as text, so noteArrivals() finds number
    // 7 at messages_[6], and 0 is free to mean a text that is no number.
    message.guid = std::to_string(messages_.size());
    message.at = world.engine.now();
    // Both start as the author's list at the time of writing. Until the message is sent,
    // noteSent() takes people out of must and puts people into may.
    message.must = message.may = members;
    IMItem item{.text = message.guid};
    if (chance(20)) {
        message.file = "the file of " + message.guid;
        attach(app(device), item.fileTransferGUIDs.emplace_back(message.file), message.file);
    }
    app(device).request(sendRequest, sendArguments(device, room, item));
    tell(device, "wrote", message.guid + " to " + namesOf(members));
}

void GroupRun::add(std::size_t who, TestDevice& device) {
    const People members = membersOn(who, device);
    // The draw is among all five, the author too. Whoever is in already, as he is himself, ends
    // the method without a change, which correctAddress() has to reckon with.
    const std::size_t whom = dice_.below(people_.size());
    if (members.empty() || members.contains(whom)) return;
    const std::string& address = people_[whom].address;
    change(device, "invitePersonInfo:withMessage:toChatID", {Dictionary{{"ID", address}}, {}}, {{}, address, true});
    tell(device, "added", address);
}

void GroupRun::remove(std::size_t who, TestDevice& device) {
    People others = membersOn(who, device);
    others.erase(who);
    // Two others must be there, so that at least two people are left by his list: of three members
    // one goes and two stay.
    if (others.size() < 2) return;
    const std::string& address = people_[*std::next(others.begin(), dice_.below(others.size()))].address;
    change(device, "removePersonInfo:chatID", {Dictionary{{"ID", address}}}, {{}, address});
    tell(device, "removed", address);
}

void GroupRun::leave(std::size_t who, TestDevice& device) {
    // He counts in his own list, so three means that two others stay behind.
    if (membersOn(who, device).size() < 3) return;
    change(device, "leaveChatID", {}, {{}, people_[who].address});
    tell(device, "left");
}

void GroupRun::rename(std::size_t who, TestDevice& device) {
    if (membersOn(who, device).empty()) return;
    // Three founders are in changes_ from the start, so a rename right after them gives "Name 3".
    // Each recorded rename makes the list longer, and no name comes twice.
    const std::string name = "Name " + std::to_string(changes_.size());
    change(device, "chat:updateDisplayName:", {}, {.name = name});
    tell(device, "renamed", name);
}

// He has all that was sent to the old address, and says something in the group, by which the others know the new one.
void GroupRun::correctAddress(std::size_t who) {
    Person& person = people_[who];
    // The new address has to be set on all his devices together, so none of them may be away or
    // waiting for a replacement.
    if (!isComplete(person)) return;
    // This must come before the address changes: wasInSince() compares changes with his present
    // address, and those about the old one will then match nobody. He is taken out of every must
    // for the same reason, while may still holds for him.
    judgeMessagesOf(who);
    for (Message& message : messages_) message.must.erase(who);
    person.address = formatText("%s%d@example.com", lowerAscii(person.name), ++person.corrections);
    for (TestDevice* device : devicesOf(who)) device->setFact(facts::accountName, person.address);
    TestDevice& device = *devicesOf(who).front();
    pass(1s);
    // If he is out, nobody has to learn the new address, and no change names it, so members()
    // leaves him out as well.
    if (membersOn(who, device).empty()) return;
    const std::size_t before = changes_.size() + messages_.size();
    // add() may draw somebody who is in already and do nothing, so it is tried again until
    // something is recorded. The others can learn the new address from that item alone.
    while (changes_.size() + messages_.size() == before)
        chance(40) ? rename(who, device) : chance(50) ? add(who, device) : write(who, device);
    // The correction counts as a joining under the new address. It has the GUID of the item just
    // made, so its sentAt is the time when that item was seen as sent, the earliest at which the
    // others could know.
    changes_.push_back({{&device, itemsOn(device).back().guid, world.engine.now()}, person.address, true});
    tell(device, "corrected an address", person.address);
}

void GroupRun::beAway(std::size_t who, TestDevice& device) {
    // One absence at a time for a device, or the end of the first would switch it on in the middle
    // of the second.
    if (isAway(device)) return;
    const bool isForLong = chance(30);
    // The odds are 30 in 100 for 35 days, and 35 each for ten minutes and an hour.
    const Duration time = isForLong ? 35 * day : chance(50) ? Duration(10min) : Duration(1h);
    const auto how = chance(50) ? Absence::How::off : Absence::How::offline;
    how == Absence::How::off ? device.stop() : device.setFact(facts::wifi, false);
    absences_.push_back({who, &device, how, after(time)});
    tell(device, isForLong ? "away for five weeks" : "away for a while", how == Absence::How::off ? "off" : "offline");
}

void GroupRun::loseOne(std::size_t who) {
    Person& person = people_[who];
    if (!isComplete(person)) return;
    OwnDevice& lost = oneOf(person.devices);
    // Lost devices stay in the list, so the draw can hit one that has been replaced already;
    // nothing happens then.
    if (lost.isLost) return;
    lost.device->stop();
    // From here on devicesOf() leaves it out, while the absence keeps the person incomplete until
    // end() brings the replacement.
    lost.isLost = true;
    absences_.push_back({who, lost.device, Absence::How::lost, after(chance(50) ? day : 10 * day)});
    tell(*lost.device, "lost a phone");
}

void GroupRun::end(const Absence& absence) {
    TestDevice& device = *absence.device;
    Person& person = people_[absence.who];
    switch (absence.how) {
        case Absence::How::offline: return device.setFact(facts::wifi, true);
        case Absence::How::locked: return device.setFact(facts::lockState, facts::bagUnlocked);
        case Absence::How::off:
            if (chance(70)) return device.reboot();
            // The lock is set before the start, so that the phone comes up locked. A new absence
            // then keeps it out of use until it is unlocked.
            device.setFact(facts::lockState, facts::bagLocked);
            device.reboot();
            absences_.push_back({absence.who, &device, Absence::How::locked, after(chance(50) ? 1min : 1h)});
            tell(device, "not unlocked at once");
            return;
        case Absence::How::lost:
            if (chance(50)) forget(device);
            // Lost phones count too, so names do not repeat: Cem's first replacement is "Cem's
            // phone 2", and Ann's is "Ann's phone 3".
            const std::string name = formatText("%s's phone %d", person.name, person.devices.size() + 1);
            TestDevice& fresh = addPhone(name, person.address);
            // The time marks it as new, so that it need not have messages written before it came,
            // nor know the group at the first judgement.
            person.devices.push_back({&fresh, world.engine.now()});
            app(fresh);  // what came before its daemon was installed wakes nobody
    }
}

void GroupRun::pass(Duration time) {
    const Date end = after(time);
    for (;;) {
        // Absences end in the order of their dates. The search starts anew each time, because
        // end() may have added one that is over before this wait is.
        const auto next = std::ranges::min_element(absences_, {}, &Absence::until);
        if (next == absences_.end() || next->until > end) break;
        waitUntil(next->until);
        // A copy, since the entry is erased here and end() may add to the same list, which would
        // leave a reference dangling.
        const Absence over = *next;
        absences_.erase(next);
        tell(*over.device, "back");
        this->end(over);
        world.advance(5s);
        note();
    }
    waitUntil(end);
}

// For days on end the machine that plays them all sleeps, which spares a thousand daily jobs.
void GroupRun::waitUntil(Date when) {
    const double seconds = when.secondsSince(world.engine.wallTime());
    // A wait of a whole day jumps 23 hours and 59 minutes and plays the last 60 seconds, so that
    // whatever is due has time to run. Waits of up to half a day are played in full.
    if (seconds > Date::secondsPerDay / 2) world.engine.setWallTime(when.plusSeconds(-60));
    // The five seconds after a return can carry the clock past the end of the wait; the difference
    // is then negative and counts as zero.
    world.advance(fromSeconds(std::max(when.secondsSince(world.engine.wallTime()), 0.0)));
    note();
}

void GroupRun::note() {
    for (std::size_t who = 0; who < people_.size(); ++who)
        for (const TestDevice* device : devicesOf(who)) {
            // Devices that are off, locked or lost are not read; what they hold is noted once they
            // are back. Offline ones are read, since their lists change too.
            if (!canBeUsed(*device)) continue;
            Chatterstore store(device->device);
            *store.file.read([&]() -> Result<void> {
                const IMDChat chat = TRY(store.chats.chatWithGUID(roomsGUID)).value_or(IMDChat());
                noteSent(store, *device, membersOf(who, chat));
                noteArrivals(store, *device, chat.hasLeft());
                return {};
            });
        }
}

void GroupRun::noteSent(Chatterstore& store, const TestDevice& device, const People& members) {
    const auto look = [&](Said& said) {
        const IMItem item = store.messages.itemWithGUID(said.guid)->value_or(IMItem());
        // This is when the sending was noticed, which can be later than when it happened. As
        // isOver is set with it, the time does not move afterwards.
        if (item.isSent()) said.sentAt = world.engine.now();
        said.isOver = item.isSent() || item.error != SendError::none;
        if (said.isOver)
            tell(device, !item.isMessage() ? "change over" : item.isSent() ? "sent" : "given up", item.text);
    };
    for (Change& change : changes_)
        if (change.from == &device && !change.isOver) look(change);
    for (Message& message : messages_) {
        if (message.from != &device || message.isOver) continue;
        // If the list was Ann, Bob and Cem at the writing, and is Ann, Bob and Dora before it
        // goes, must shrinks to Ann and Bob and may grows to all four. Whoever has dropped out of
        // must does not come back. The item is looked at last, so the list found together with the
        // sending still counts.
        std::erase_if(message.must, [&](std::size_t each) { return !members.contains(each); });
        // merge() moves the elements out of its source, so it is given a copy.
        message.may.merge(People(members));
        message.may.merge(this->members());  // of whom he may have heard just before it went
        look(message);
    }
}

void GroupRun::noteArrivals(Chatterstore& store, const TestDevice& device, bool isOut) {
    Arrivals& arrivals = arrivals_[&device];
    const Instant now = world.engine.now();
    const std::string address = Facts(device.device).get(facts::accountName);
    // An addition not yet seen as sent counts as well, since it may be on its way. While one is
    // pending, outSince is cleared before the messages are checked, so that none is held against
    // the device.
    const auto hasBroughtHimBack = [&](const Change& change) {
        return change.address == address && change.isIn && (!change.sentAt || change.sentAt >= arrivals.outSince);
    };
    if (!isOut || std::ranges::any_of(changes_, hasBroughtHimBack)) arrivals.outSince.reset();
    // Just the rows after the last one seen are read, so each message is judged once, with the
    // time of this look as its arrival.
    for (const IMItem& item : *store.messages.messagesAfterRow(arrivals.lastRow, UINT64_MAX)) {
        arrivals.lastRow = item.rowID;
        const std::size_t number = parseNumber<std::size_t>(item.text).value_or(0);
        if (!item.isMessage() || number == 0) continue;
        const Instant writtenAt = messages_[number - 1].at;
        if (!item.isFromMe()) {
            EXPECT_FALSE(arrivals.outSince && *arrivals.outSince < writtenAt)
                << item.text << " is shown on " << device.name << ", whose user was out of the group before";
            // Whatever was there before this message was written must not bear a later date, give
            // or take a minute, or the new one would stand among messages read long ago. If one
            // was seen at 10:00 and this was written at 10:05, its date may be at most a minute
            // before the other's.
            for (const auto& [before, time] : arrivals.messages)
                if (before < writtenAt && device.clock.ahead() == 0) {
                    EXPECT_LT(time, item.time + Duration(60s).count())
                        << item.text << " is among the old messages on " << device.name;
                }
        }
        arrivals.messages.emplace_back(now, item.time);
    }
    // Set after the messages have been looked at, so those that came together with the news of his
    // leaving are not held against it.
    if (isOut && !arrivals.outSince && !isAway(device)) arrivals.outSince = now;
}

bool GroupRun::isAway(const TestDevice& device) const {
    // Being offline counts here, unlike in canBeUsed(): such a device can act, but the others do
    // not hear of it.
    return std::ranges::count(absences_, &device, &Absence::device) > 0;
}

bool GroupRun::canBeUsed(const TestDevice& device) const {
    return std::ranges::none_of(
        absences_, [&](const Absence& each) { return each.device == &device && each.how != Absence::How::offline; });
}

bool GroupRun::isComplete(const Person& person) const {
    // People are told apart by their place in memory, so the argument must be an element of
    // people_ and not a copy.
    const auto isHis = [&](const Absence& each) { return &people_[each.who] == &person; };
    return std::ranges::none_of(absences_, isHis);
}

std::vector<TestDevice*> GroupRun::devicesOf(std::size_t who) const {
    // This can be empty between the loss of a phone and its replacement, so front() needs a check
    // with isComplete() or a wait for all absences.
    std::vector<TestDevice*> devices;
    for (const OwnDevice& own : people_[who].devices)
        if (!own.isLost) devices.push_back(own.device);
    return devices;
}

GroupRun::People GroupRun::membersOn(std::size_t who, const TestDevice& device) const {
    return membersOf(who, chatOn(device, roomsGUID));
}

GroupRun::People GroupRun::membersOf(std::size_t who, const IMDChat& chat) const {
    // No GUID means that the device has no such chat. Both cases give an empty set, which callers
    // take as being out of the group.
    if (chat.guid.empty() || chat.hasLeft()) return {};
    // A chat's participants do not include the device's own user, so he is added by hand.
    // Addresses that are nobody's present one are passed over.
    People members{who};
    for (std::size_t other = 0; other < people_.size(); ++other)
        if (chat.hasParticipant(people_[other].address)) members.insert(other);
    return members;
}

GroupRun::People GroupRun::members() const {
    People members;
    // Replays all changes, sent or not, and the last about an address decides. Changes about a
    // former address match nobody, and the correction stands in for them.
    for (const Change& change : changes_)
        for (std::size_t who = 0; who < people_.size(); ++who)
            if (people_[who].address == change.address)
                change.isIn ? void(members.insert(who)) : void(members.erase(who));
    return members;
}

std::string GroupRun::namesOf(const People& people) const {
    Texts names;
    for (const std::size_t who : people) names.push_back(people_[who].name);
    return ::join(names, ", ");
}

std::string GroupRun::name() const {
    std::string name;
    // A change without an address is a renaming. The last one wins, and without any the name is
    // empty.
    for (const Change& change : changes_)
        if (change.address.empty()) name = change.name;
    return name;
}

// Whether he is in the group, and his devices could know it by then.
bool GroupRun::wasInSince(std::size_t who, Instant when) const {
    bool isIn = false;
    // An addition counts if it was sent before the given time, or if he was in already; a removal
    // counts at once, whenever it was made. As the replay does not stop at that time, somebody
    // removed later gives false too. So a message is demanded just where nothing could have kept
    // it from him.
    for (const Change& change : changes_)
        if (people_[who].address == change.address)
            isIn = change.isIn && (isIn || (change.sentAt && *change.sentAt < when));
    return isIn;
}

void GroupRun::judgeLists(Devices which) {
    const People all = members();
    for (std::size_t who = 0; who < people_.size(); ++who)
        for (const OwnDevice& own : people_[who].devices) {
            // Somebody who was away may have told a new phone of a group that its user had left before.
            const bool isNew = own.since != Instant();
            if (own.isLost || (isNew && (which == Devices::old || !all.contains(who)))) continue;
            const TestDevice& device = *own.device;
            // The names come out in the order of people_, so equal sets give equal texts. Whoever
            // is out must have an empty list.
            EXPECT_EQ(namesOf(membersOn(who, device)), all.contains(who) ? namesOf(all) : "") << device.name;
            if (all.contains(who)) {
                EXPECT_EQ(chatOn(device, roomsGUID).displayName, name()) << device.name;
            }
        }
}

void GroupRun::judgeMessagesOf(std::size_t who) {
    for (const Message& message : messages_) {
        if (!message.sentAt) continue;
        SCOPED_TRACE("message " + message.guid + " of " + message.from->name);
        int count = 0;
        // Lost phones are counted as well: a message that reached one of them has reached its
        // user, even if no present phone has it.
        for (const OwnDevice& own : people_[who].devices) {
            const bool isThere = !stored(*own.device, message.guid).guid.empty();
            count += isThere;
            if (isThere && !message.file.empty()) {
                EXPECT_EQ(fileOf(*own.device, message.guid), message.file) << own.device->name;
            }
            // A device has to have it if it was in use before the writing and is not lost, and if
            // its user surely belonged to the group when it was sent.
            if (message.must.contains(who) && own.since < message.at && !own.isLost &&
                wasInSince(who, *message.sentAt)) {
                EXPECT_TRUE(isThere) << own.device->name << " has not got it";
            }
        }
        if (message.must.contains(who) && wasInSince(who, *message.sentAt)) {
            EXPECT_GT(count, 0) << people_[who].name << " has never had it";
        }
        if (!message.may.contains(who)) {
            EXPECT_EQ(count, 0) << people_[who].name << " has it, and was not in the group";
        }
    }
}

void GroupRun::judgeLastRound() {
    const People all = members();
    for (const std::size_t author : all) {
        TestDevice& from = *devicesOf(author).front();
        const std::string text = "last of " + people_[author].name;
        say(from, room, text);
        world.advance(1min);
        // Each member in turn writes from his first device, and after a minute all phones are
        // looked at: the members' must have the text, the others' must not.
        for (std::size_t who = 0; who < people_.size(); ++who)
            for (const TestDevice* device : devicesOf(who))
                EXPECT_EQ(stored(*device, text).text, all.contains(who) ? text : "") << device->name;
    }
}
