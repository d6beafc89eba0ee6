/*
 * Decides which connected program gets each letter that the spool holds as arrived. Serials queue
 * in ready_ by topic, and proceed() gives them out, oldest first, to the program that serves the
 * topic; a notice about a claimed send goes straight to its claimant from arrived() or claim().
 * What a program has been given stays on its account until forget() takes it back, and remove()
 * queues again what the spool still has. proceed() must follow each change of the spool, as it
 * also posts the wakes that were gathered.
 */
#include "courierd/Handout.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/qdn/Topics.h"

namespace courierd {

using ether::Letter;

namespace {

constexpr std::size_t unfinishedLettersMax = 32, unfinishedBytesMax = 1 << 20;  // of one topic, at one program
constexpr Duration backlogDelay = 50ms;  // gathers changes, and lets programs claim their sends after a crash
constexpr Duration readingLimit = 1s;    // for another connection of a program, which may hang

}  // namespace

Handout::Handout(Mailroom& mailroom)
    : spool_(*mailroom.spool), backlogs_(mailroom.context.queue, [this] { publishBacklogs(); }) {
    // No program is connected yet, so arrived() queues these letters and leaves them waiting; the
    // wakes go out with the first proceed().
    for (const auto& [serial, letter] : spool_.letters())
        if (letter.stage == Letter::Stage::arrived) arrived(letter);
}

Handout::ProgramNumber Handout::add(const std::shared_ptr<kondu::Connection>& connection) {
    // Numbers grow and are not used twice, so the order of takers_ is the order of connecting, on
    // which serverOf() relies.
    takers_[++lastProgram_] = {connection->peer(), connection->remote<qdn::CourierMessagesClient>()};
    return lastProgram_;
}

void Handout::resumeAfterEarlierLives(ProgramNumber program, const std::shared_ptr<kondu::Connection>& connection) {
    const auto unread = std::make_shared<std::size_t>(0);
    for (const auto& [number, taker] : takers_) {
        if (number == program || taker.peer.bundle != connection->peer().bundle) continue;
        ++*unread;
        // With two earlier connections the count goes 2, 1, 0, and the last echo resumes. An echo
        // that ends in an error counts too.
        taker.client->echo([connection, unread](const Error&) {
            if (--*unread == 0) connection->resume();
        });
    }
    if (*unread == 0) return connection->resume();
    connection->queue()->after(readingLimit, [connection] { connection->resume(); });
}

void Handout::greeted(ProgramNumber program, const std::vector<std::string>& claimed) {
    takers_.at(program).greeted = true;
    for (const std::string& key : claimed) claim(program, key);
}

void Handout::claim(ProgramNumber program, const std::string& key) {
    Taker& taker = takers_.at(program);
    taker.claims.insert(key);
    for (const auto kind : {Letter::Kind::report, Letter::Kind::receipt}) {
        // A notice may have come before the claim. The erase stands last: a notice that the
        // program may not have stays queued, and one that was given already is not given again.
        const Letter* notice = spool_.find({}, Mailroom::noticeKey(kind, key), {});
        if (notice && qdn::mayUseTopic(taker.peer, notice->topic) && ready_[notice->topic].erase(notice->serial))
            give(taker, *notice);
    }
}

void Handout::serve(ProgramNumber program, std::set<std::string> topics) {
    Taker& taker = takers_.at(program);
    // Both sets are sorted, as includes() demands. From {a, b} to {b, c} leaves a; from {a} to {a,
    // b} leaves none.
    const bool leavesOne = !std::ranges::includes(topics, taker.topics);
    taker.topics = std::move(topics);
    if (leavesOne) leaveUnservedWaiting(taker.peer);
}

void Handout::forget(ProgramNumber program, const qdn::Deed& deed) {
    Taker& taker = takers_.at(program);
    if (deed.kind == qdn::Deed::Kind::gaveUp) {
        for (const auto kind : {Letter::Kind::report, Letter::Kind::receipt})
            takeBack(taker, {{}, Mailroom::noticeKey(kind, deed.key)});
        // The claim goes with the send. In the other branch it stays while the spool has letters
        // under the key that the notice was about.
        taker.claims.erase(deed.key);
    } else if (const auto given = takeBack(taker, {deed.from, deed.key});
               given && spool_.withKey({}, given->about).empty()) {
        taker.claims.erase(given->about);
    }
}

void Handout::remove(ProgramNumber program) {
    // Taken out first, so that serverOf() and claimantOf() no longer find it when its letters are
    // queued again and the backlogs counted.
    const Taker taker = std::move(takers_.extract(program).mapped());
    for (const auto& [name, given] : taker.given)
        if (const Letter* letter = spool_.find(name.first, name.second, {})) ready_[given.topic].insert(letter->serial);
    leaveUnservedWaiting(taker.peer);
    publishBacklogs();
}

Handout::Taker* Handout::serverOf(const std::string& topic) {
    for (auto& [number, taker] : takers_)
        if (taker.topics.contains(topic)) return &taker;
    return nullptr;
}

Handout::Taker* Handout::claimantOf(const std::string& key) {
    for (auto& [number, taker] : takers_)
        if (taker.claims.contains(key)) return &taker;
    return nullptr;
}

void Handout::arrived(const Letter& letter) {
    Taker* claimant = letter.kind == Letter::Kind::message ? nullptr : claimantOf(letter.about);
    if (claimant && qdn::mayUseTopic(claimant->peer, letter.topic)) return give(*claimant, letter);
    ready_[letter.topic].insert(letter.serial);
    if (!serverOf(letter.topic)) leaveWaiting(letter);
}

void Handout::leaveWaiting(const Letter& letter) {
    spool_.markWaited(letter);
    // A set, so many letters of one topic make one wake.
    if (!letter.nonWaking) toWake_.insert(letter.topic);
}

void Handout::leaveUnservedWaiting(const kondu::Peer& former) {
    for (const auto& [topic, serials] : ready_) {
        if (serverOf(topic) || !qdn::mayUseTopic(former, topic)) continue;
        for (const std::int64_t serial : serials)
            if (const auto found = spool_.letters().find(serial); found != spool_.letters().end())
                leaveWaiting(found->second);
    }
}

bool Handout::isGiven(const Letter& letter) const {
    return std::ranges::any_of(takers_, [&](const auto& entry) {
        return entry.second.given.contains({letter.from, letter.key});
    });
}

void Handout::proceed() {
    for (const std::string& topic : std::exchange(toWake_, {})) NotifyName(qdn::wakingName(topic)).post();
    // hasBacklog_ begins as true, so one count is made after a start even if nothing waits. After
    // an empty count the timer rests until remove() finds a backlog.
    if (hasBacklog_ && !backlogs_.armed()) backlogs_.arm(backlogDelay);
    if (!std::ranges::all_of(takers_, [](const auto& entry) { return entry.second.greeted; })) return;

    for (auto& [number, taker] : takers_)
        while (const Letter* letter = nextFor(taker)) {
            const ether::Spool::Load& load = taker.unfinished[letter->topic];
            // The load is checked before the letter is added, so one large letter may exceed the
            // byte limit. The break ends the turn of the whole program, not just of the topic:
            // newer letters of its other topics wait until forget() lowers the load.
            if (load.letters >= unfinishedLettersMax || load.bytes >= unfinishedBytesMax) break;
            give(taker, *letter);
            ready_[letter->topic].erase(letter->serial);
        }
}

// The oldest of all its topics.
const Letter* Handout::nextFor(const Taker& taker) {
    const Letter* oldest = nullptr;
    for (auto& [topic, serials] : ready_) {
        while (!serials.empty() && !spool_.letters().contains(*serials.begin())) serials.erase(serials.begin());
        if (!serials.empty() && serverOf(topic) == &taker && (!oldest || *serials.begin() < oldest->serial))
            oldest = &spool_.letters().at(*serials.begin());
    }
    return oldest;
}

void Handout::give(Taker& taker, const Letter& letter) {
    std::optional<Bytes> payload = spool_.payloadOf(letter);
    if (!payload) return;
    taker.given[{letter.from, letter.key}] = {letter.topic, letter.kind == Letter::Kind::message ? "" : letter.about,
                                              letter.size};
    ether::Spool::Load& load = taker.unfinished[letter.topic];
    ++load.letters;
    // Counts the size from the letter, which Given keeps too, so that takeBack() subtracts the
    // same number.
    load.bytes += letter.size;
    taker.client->deliver(letter, std::move(*payload));
}

std::optional<Handout::Given> Handout::takeBack(Taker& taker, const Name& name) {
    const auto given = taker.given.extract(name);
    // Not given or already taken back: the load must not sink twice.
    if (!given) return std::nullopt;
    ether::Spool::Load& load = taker.unfinished[given.mapped().topic];
    --load.letters;
    load.bytes -= given.mapped().size;
    return given.mapped();
}

void Handout::publishBacklogs() {
    std::map<std::string_view, std::uint64_t> backlogs;
    for (const auto& [serial, letter] : spool_.letters())
        if (letter.stage == Letter::Stage::waiting && letter.owesReport && !claimantOf(letter.key))
            backlogs[letter.topic] += (std::uint64_t{1} << 32) + letter.size;
    // Before the loop, whose lookups add a zero for each topic without a backlog.
    hasBacklog_ = !backlogs.empty();
    for (const qdn::Topic& topic : qdn::allTopics()) {
        const NotifyName name(qdn::backlogName(topic.name));
        if (name.state() == backlogs[topic.name]) continue;
        name.setState(backlogs[topic.name]);
        name.post();
    }
}

}  // namespace courierd
