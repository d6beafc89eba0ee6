/*
 * Plays one plan in a simulated world and judges how it ended. play() sets up both devices, starts
 * the send, lets each disturbance strike at its moment, mends everything and waits for both sides,
 * and only then come the checks. What happens is written to the course, which explains a failure
 * and must be the same for the same seed, while the ends and mishaps met are collected in the set
 * of things reached. Disturbances leave their repairs in a list for mendAll(), and note when the
 * sender has left, since nobody then sees an end.
 */
#include "tests/beaming/SeededRun.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

#include "Daemon/flicket/support/FlicketErrors.h"
#include "platform/conversion/FakeConverter.h"
#include "platform/conversion/MediaFacts.h"
#include "platform/libraries/Library.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

namespace {

using Milestone = Plan::Milestone;
using Mishap = Plan::Mishap;
using State = SFFlicketTransferState;

constexpr Duration senderPatience = 120s;
// Counts from the latest news, not from the start of the wait.
constexpr Duration milestonePatience = 40s;
// The longest pause between two tries of a sender that was shut out, and then its patience.
constexpr Duration senderEndTimeMax = 1013s + senderPatience;
// A receiver gives up a silent connection after five minutes.
constexpr Duration receiverEndTimeMax = 310s;
// Time for both sides to let go of what they hold after an end.
constexpr Duration releaseTimeMax = 5s;

LibraryTrouble troubleOf(Plan::Library library) {
    if (library == Plan::Library::slow) return {.delay = 20s};
    // A failing library refuses the second item only. Of two photos the first gets in and the
    // second does not, which checkLibrary() can tell from a full import.
    return {.failsItem = [library, count = 0]() mutable { return library == Plan::Library::failing && ++count == 2; }};
}

std::vector<std::string> namesOf(const Items& items) {
    std::vector<std::string> names = items.links;
    // Gives the size in place of the content, as in "note.txt (14)".
    for (const auto& [name, content] : items.files) names.push_back(formatText("%s (%@)", name, content.size()));
    return names;
}

testArchives::Tree topLevelItem(testArchives::Tree tree, const Path& name) {
    // Keeps what shares the first part of the path: for "Trip/days/1.dat" that is all of "Trip",
    // so that a folder is compared as a whole.
    std::erase_if(tree, [&](const auto& file) { return *Path(file.first).begin() != *name.begin(); });
    return tree;
}

// A cancelled send was declined if it never came to preparing the upload, and stopped if it did.
// Where the error says nothing, a last pause of more than 60 s, half the sender's patience, is
// taken for a time-out.
std::string endOf(const SendingUser& sender) {
    const Error& error = sender.error;
    if (sender.saw(kSFOperationEventFinished)) return "sent";
    if (sender.saw(kSFOperationEventCancelled)) return sender.saw(kSFOperationEventPreprocess) ? "stopped" : "declined";
    if (error.is(SFOperationErrorDomain, kSFOperationErrorNotEnoughSpace)) return "no room";
    if (error.is(SFOperationErrorDomain, kSFOperationErrorWirelessDisabled)) return "no wireless";
    if (error.code == kSFStatusNoConnection) return "daemon lost";
    // An app is not told the cause.
    return sender.lastPause > senderPatience / 2 ? "timed out" : "failed";
}

}  // namespace

SeededRun::SeededRun(Plan plan) : plan_(std::move(plan)) {}

void SeededRun::play() {
    SCOPED_TRACE(plan_.description());
    prepareDevices();
    const SFNodeRef sofa = sender_->find();
    ASSERT_TRUE(sofa) << "Desk does not find Sofa";
    sender_->send(sofa, plan_.items());

    for (const Plan::Disturbance& disturbance : plan_.disturbances) {
        waitFor(disturbance);
        disturb(disturbance);
    }
    mendAll();
    awaitBothEnds();

    // The trace takes the course as it stands now, so it has to come after both ends.
    SCOPED_TRACE(course);
    checkSender();
    checkReceiver();
    checkItems();
    checkLibrary();
    // Comes last, because it cancels, dismisses and sends again and so spoils what the other
    // checks read.
    EXPECT_EQ(afterwards(), afterwardsInAKindWorld());
}

// Playing

void SeededRun::prepareDevices() {
    // Preferences, facts and providers are in place before the daemons start, so that these never
    // run without them.
    TestDevice& desk = both_.desk.device;
    desk.setPreference("DisablePipelining", !plan_.pipelined);
    // Gzip has no switch of its own: it is what remains when none of the other three is set.
    desk.setPreference("EnableBlockZip", plan_.archive == Plan::Archive::blockzip);
    desk.setPreference("DisableCompression", plan_.archive == Plan::Archive::cpio);
    desk.setPreference("EnableZip", plan_.archive == Plan::Archive::zip);
    desk.setPreference("EnableWeblink", plan_.content == Plan::Content::linksAsFiles);
    both_.sofa.device.setPreference("TestDiskFull", plan_.diskFull);
    desk.publishInEachProgram<MediaConversionManager>(std::make_shared<FakeConverter>(500ms));
    // Sofa cannot show the newer photos, which is why Desk converts them before sending.
    both_.sofa.device.setFact(facts::heifImages, false);
    both_.sofa.device.publishInEachProgram<LibraryTrouble>(std::make_shared<LibraryTrouble>(troubleOf(plan_.library)));
    both_.network.setLatency(plan_.latency);
    both_.desk.start(kSFOperationDiscoverableModeOff);
    both_.sofa.start(kSFOperationDiscoverableModeEveryone);

    misfortunes_.emplace(world_, std::vector{facts::radioTopic, facts::managedTopic, facts::screenTopic});
    misfortunes_->alsoHit(both_.ether.stateFolder, [this] { both_.ether.kill(); });

    sender_.emplace(both_.desk);
    receiver_.emplace(both_.sofa);
    receiver_->answer = plan_.answer;
    receiver_->thinkingTime = plan_.thinkingTime;
    // The course is written before the signal, so a mishap noted by the woken test stands after
    // the news that led to it.
    sender_->changed = receiver_->changed = [this] {
        noteCourse();
        news_.signal();
    };
}

void SeededRun::noteCourse() {
    // The time is that of the simulated world. Anything that differs between two runs of a seed,
    // such as real time, would break their comparison.
    course += formatText("\n%.3f s: Desk [%s], Sofa [", toSeconds(world_.engine.now().time_since_epoch()),
                         sender_->eventsText());
    for (const ReceivingUser::Seen& transfer : receiver_->transfers)
        course += SFFlicketTransferStateToString(transfer.record.transferState);
    course += "]";
}

bool SeededRun::hasPassed(Milestone milestone) const {
    const auto& transfers = receiver_->transfers;
    switch (milestone) {
        case Milestone::begun: return true;
        case Milestone::connected: return sender_->saw(kSFOperationEventWaitForAnswer);
        case Milestone::asked: return !transfers.empty();
        case Milestone::answered: return !transfers.empty() && transfers[0].accepted;
        case Milestone::started: return sender_->saw(kSFOperationEventStarted);
        // Later states count too, so a milestone that was passed between two looks is not missed.
        case Milestone::receiving: return !transfers.empty() && transfers[0].record.transferState >= State::receiving;
        case Milestone::received: return !transfers.empty() && transfers[0].record.transferState >= State::received;
    }
    return true;
}

// Waits on semaphores, since these wake the test in the middle of an instant, where advancing would finish it.
void SeededRun::waitFor(const Plan::Disturbance& disturbance) {
    // Every piece of news leads to another look. If none comes for 40 s, the wait ends and the
    // disturbance strikes all the same: "received" never comes about after a refusal, for example.
    while (!hasPassed(disturbance.after) && news_.wait(milestonePatience)) {
    }
    const Semaphore due(world_.engine);
    world_.engine.callAt(world_.engine.now() + disturbance.delay, [due] { due.signal(); });
    due.wait();
    // Each empty task takes the queues one turn further, so the mishap can fall between two steps
    // of the same instant.
    for (int turn = 0; turn < disturbance.turns; ++turn) both_.desk.device.run([] {});
}

void SeededRun::disturb(const Plan::Disturbance& disturbance) {
    BeamingDevice& hit = disturbance.atSender ? both_.desk : both_.sofa;
    MemoryNetwork& network = both_.network;
    const std::string& host = hit.device.name;
    // Breaks something now and leaves its repair for mendAll(). The repair runs long after this
    // method has returned, so it may refer to the devices and the network but not to anything
    // local.
    const auto untilMended = [this](const std::function<void(bool)>& setSound) {
        setSound(false);
        mends_.push_back([setSound] { setSound(true); });
    };
    noteCourse();
    course += formatText(", %s", nameOf(disturbance.mishap));
    // A mishap counts as reached only while the send is still under way; afterwards it tests
    // nothing of it.
    if (!sender_->hasEnded() && !senderLeft_) reached.emplace(nameOf(disturbance.mishap));

    switch (disturbance.mishap) {
        // Set before cancelling. From here on no end is awaited, and a send without one is
        // accepted.
        case Mishap::senderCancels: senderLeft_ = true; return sender_->cancel();
        case Mishap::receiverCancels:
            receiver_->dismissAll();  // an acceptance of the same instant may come first
            // Bare links may be reported as sent and still be dismissed on Sofa; checkItems()
            // allows the difference only with this mark.
            receiverDroppedLinks_ = items_.files.empty();
            return;
        case Mishap::connectionsReset: return network.resetConnections(host);
        case Mishap::connectionsFallSilent: return network.silenceConnections(host);
        case Mishap::linkDown:
            return untilMended([&network, host](bool up) {
                for (const auto link : {"lan0", "zplk0"}) network.setLinkUp(host, link, up);
            });
        case Mishap::connectionsRefused:
            // Always at Sofa, as it is Desk that connects.
            return untilMended([&network](bool sound) { network.setRefusing("Sofa", !sound); });
        case Mishap::wirelessOff: return untilMended([&hit](bool on) { hit.device.setFact(facts::wifi, on); });
        case Mishap::screenOff: return untilMended([&hit](bool on) { hit.device.setFact(facts::screenOn, on); });
        case Mishap::daemonKilled:
        case Mishap::daemonTerminated:
            hit.daemon().signal(disturbance.mishap == Mishap::daemonKilled ? SIGKILL : SIGTERM);
            return mends_.push_back([&hit] { hit.daemon().start(); });
        case Mishap::misfortune: return strike();
        case Mishap::appKilled:
            // The app comes back when all is mended, but its send does not.
            senderLeft_ |= disturbance.atSender;
            TestProgram& app = disturbance.atSender ? sender_->app : receiver_->app;
            app.kill();
            return mends_.push_back([&app] { app.start(); });
    }
}

void SeededRun::strike() {
    misfortunes_->strike();
    for (const auto& [what, times] : misfortunes_->counts) course += formatText(" %s", what);
    // A strike may or may not take the sender's app, so this looks at whether it still runs.
    senderLeft_ |= !sender_->app.running();
    mends_.push_back([this] {
        misfortunes_->endAll();
        // Starts all four, whether the strike took them or not.
        for (TestProgram* program : {&both_.desk.daemon(), &both_.sofa.daemon(), &sender_->app, &receiver_->app})
            program->start();
    });
}

void SeededRun::mendAll() {
    // Everything broken stays so until the last disturbance has struck and the outage has passed:
    // a link that goes down first is still down when the daemon is killed later. Without anything
    // to mend there is no wait.
    if (!mends_.empty()) world_.advance(plan_.outage);
    for (const Task& mend : std::exchange(mends_, {})) mend();
}

void SeededRun::awaitBothEnds() {
    if (!senderLeft_) sender_->awaitEnd(senderEndTimeMax);
    world_.advance(releaseTimeMax);
    // The answer may still be pending, so its thinking time comes on top of the receiver's own
    // patience. An empty list counts as ended at once, and the seconds before give a late question
    // time to show.
    world_.advanceUntil([this] { return std::ranges::none_of(receiver_->transfers, &ReceivingUser::Seen::isOpen); },
                        plan_.thinkingTime + receiverEndTimeMax);
}

// Judging

void SeededRun::checkSender() {
    const std::string events = sender_->eventsText();
    if (sender_->saw(kSFOperationEventConverting)) reached.insert("converting");
    const auto ends = std::ranges::count_if(sender_->events, SFOperationEventIsTerminal);
    if (senderLeft_ && ends == 0) return void(reached.insert("the sender leaves"));
    // Exactly one end, and nothing after it.
    ASSERT_EQ(ends, 1) << events;
    ASSERT_TRUE(SFOperationEventIsTerminal(sender_->events.back())) << events;

    // Cuts off the end: "11 3 6 5 9" leaves "11 3 6 5 ", which has to be a beginning of the full
    // course. A send may thus stop at any point but not skip or swap a step. With a single event
    // no space is found, the sum wraps to 0 and the empty text fits every course.
    const std::string beforeEnd = events.substr(0, events.find_last_of(' ') + 1);
    // An upload whose connection was lost before it began makes a new one, on which it is refused.
    const bool connectedAgain = std::ranges::count(sender_->events, kSFOperationEventWaitForAnswer) > 1;
    EXPECT_TRUE(connectedAgain
                    ? !plan_.pipelined && !sender_->saw(kSFOperationEventFinished)
                    : std::string_view(plan_.content == Plan::Content::newerPhotos ? "15 11 3 6 5 7 " : "11 3 6 5 7 ")
                          .starts_with(beforeEnd))
        << events;

    const std::string end = endOf(*sender_);
    reached.insert(end);
    if (end == "sent") {
        reached.emplace(nameOf(plan_.content));
        // Bare links do not travel in an archive, so they say nothing about one.
        if (!items_.files.empty())
            reached.insert(formatText("%s%s", nameOf(plan_.archive), plan_.pipelined ? ", pipelined" : ""));
    }

    // Only an undisturbed send has an end that can be foretold. A user who thinks for more than a
    // minute is left out, because the answer may come too close to the sender's time-out.
    if (!plan_.disturbances.empty() || plan_.thinkingTime > senderPatience / 2) return;
    // Bare links take no room on the disk, but links sent as files do.
    const bool needsRoom = plan_.content != Plan::Content::links;
    EXPECT_EQ(end, plan_.answer == Answer::decline ? "declined"
                   : plan_.answer == Answer::none  ? "timed out"
                   : plan_.diskFull && needsRoom   ? "no room"
                                                   : "sent")
        << sender_->error.text;
}

void SeededRun::checkReceiver() {
    if (receiver_->transfers.empty()) return void(reached.insert("never asked"));
    ASSERT_EQ(receiver_->transfers.size(), 1u) << "asked twice";
    const ReceivingUser::Seen& transfer = receiver_->transfers[0];
    const State last = transfer.record.transferState;
    EXPECT_FALSE(transfer.isOpen()) << "the transfer hangs on Sofa";
    // Relies on the states being declared in the order a transfer goes through them, with the ends
    // behind the states they can follow.
    EXPECT_TRUE(std::ranges::is_sorted(transfer.states)) << "the transfer has gone back to an earlier state";

    constexpr State ends[] = {State::cancelled, State::failed, State::completed};
    const auto isEnd = [&](State state) { return std::ranges::count(ends, state) > 0; };
    // The history holds one end if the last state is one, and none otherwise. Completed alone
    // gives 1 and 1; cancelled followed by failed gives 2 against 1.
    EXPECT_EQ(std::ranges::count_if(transfer.states, isEnd), isEnd(last)) << "the transfer goes on after its end";
    EXPECT_LE(transfer.removals, 1);
    // A transfer may leave the screen only if the user dismissed it or it was completed.
    EXPECT_TRUE(transfer.removals == 0 || transfer.dismissed || last == State::completed) << "the transfer vanished";
    reached.insert(isEnd(last)         ? formatText("Sofa: %s", SFFlicketTransferStateToString(last))
                   : transfer.removals ? "Sofa: dismissed"
                                       : "Sofa: lost");
}

void SeededRun::checkItems() {
    const Items arrived = both_.sofa.arrived();
    const auto& transfers = receiver_->transfers;
    SCOPED_TRACE("arrived: " + join(namesOf(arrived), ", "));
    Items expected = items_;
    // A photo that the sender has no room to convert goes as it is.
    if (plan_.content == Plan::Content::newerPhotos &&
        std::ranges::count(plan_.disturbances, Mishap::misfortune, &Plan::Disturbance::mishap))
        for (const auto& [name, content] : plan_.items().files)
            if (arrived.files.contains(name)) {
                // Expects the original in place of the converted photo, and only for those that
                // arrived under their old name.
                expected.files.erase(Path(name).replace_extension("jpg"));
                expected.files.emplace(name, content);
            }

    // Holds for failed sends as well: whatever shows up must be complete and expected, so neither
    // half a folder nor an unknown file may appear.
    for (const auto& [name, content] : arrived.files)
        EXPECT_TRUE(topLevelItem(arrived.files, name) == topLevelItem(expected.files, name)) << name << " is not whole";
    const bool accepted = !transfers.empty() && transfers[0].accepted;
    const bool completed = !transfers.empty() && transfers[0].record.transferState == State::completed;
    const bool sent = sender_->saw(kSFOperationEventFinished);
    EXPECT_FALSE(!accepted && arrived != Items()) << "nothing was accepted";
    // Success means that everything is there, but not the other way round: all may have arrived
    // although a side reports a failure, because the connection broke just before the end.
    EXPECT_FALSE(completed && arrived != expected) << "the receiver reports success";
    EXPECT_FALSE(sent && arrived != expected && !receiverDroppedLinks_) << "the sender reports success";
    if (sent && arrived != expected) reached.insert("links sent, then dismissed on Sofa");
}

void SeededRun::checkLibrary() {
    if (!plan_.libraryFolder()) return;
    const Path folder = both_.sofa.device.device.libraryFolder() / *plan_.libraryFolder();
    // Compares contents and not names, and counts equal ones. Both sets are sorted, as
    // std::ranges::includes needs.
    std::multiset<std::string> imported, arrived;
    for (const auto& [name, content] : exists(folder) ? testArchives::readTree(folder) : testArchives::Tree())
        if (content != "/") imported.insert(content);
    for (const auto& [name, content] : both_.sofa.arrived().files) arrived.insert(content);
    EXPECT_TRUE(std::ranges::includes(arrived, imported)) << "the library holds what Downloads does not";

    if (arrived.empty()) return;
    reached.insert(imported == arrived ? "imported" : "saved, but not imported");
    const auto hasMishap = [this](Mishap mishap) {
        return std::ranges::count(plan_.disturbances, mishap, &Plan::Disturbance::mishap) > 0;
    };
    // Only a user who cancels or a misfortune excuses an unfinished import. After any other
    // mishap, a killed daemon included, all items must be in, unless the library refuses one.
    if (!hasMishap(Mishap::receiverCancels) && !hasMishap(Mishap::misfortune)) {
        EXPECT_EQ(imported == arrived, plan_.library != Plan::Library::failing);
    }
}

// What is held once all have let go, and how one more send goes.
std::vector<std::string> SeededRun::afterwards() {
    // Everybody lets go first, and the connections get as long as a receiver may hold a silent
    // one. What is still held after that was left behind by the run.
    sender_->cancel();
    sender_->stopBrowsing();
    receiver_->dismissAll();
    world_.settle();
    receiver_->app.kill();
    world_.advanceUntil([this] { return both_.network.connectionsOpen() == 0; }, receiverEndTimeMax);
    world_.advance(releaseTimeMax);
    std::vector<std::string> seen{formatText("%d connections, %d lookups, %d advertisements",
                                             both_.network.connectionsOpen(), both_.discovery.lookupCount(),
                                             both_.ether.advertisements().size())};
    for (const BeamingDevice* device : {&both_.desk, &both_.sofa})
        std::ranges::move(device->stillHeld(), std::back_inserter(seen));

    // The last send meets none of the plan's obstacles of disk, answer and thinking time, so a
    // difference can only come from what happened before.
    both_.sofa.device.setPreference("TestDiskFull", false);
    receiver_->answer = Answer::accept;
    receiver_->thinkingTime = {};
    receiver_->app.start();
    const Items before = both_.sofa.arrived();
    const SFNodeRef sofa = sender_->find();
    if (!sofa) {
        seen.emplace_back("Desk does not find Sofa");
        return seen;
    }
    sender_->send(sofa, {{{"again.txt", "Once more"}}});
    sender_->awaitEnd(senderPatience);
    seen.push_back(endOf(*sender_));
    Items more = both_.sofa.arrived();
    // Keeps only what the last send brought. Files are told by name, while new links stand behind
    // the old ones, so as many as there were before are cut off the front.
    std::erase_if(more.files, [&](const auto& file) { return before.files.contains(file.first); });
    more.links.erase(more.links.begin(), more.links.begin() + before.links.size());
    std::ranges::move(namesOf(more), std::back_inserter(seen));
    return seen;
}

// The measure for afterwards(): the same steps on fresh devices that had no send and no mishap.
// Only the profile changes the result, so it is worked out once for each and kept.
const std::vector<std::string>& SeededRun::afterwardsInAKindWorld() const {
    static std::map<TwoDevices::Profile, std::vector<std::string>> known;
    std::vector<std::string>& seen = known[plan_.profile];
    if (seen.empty()) {
        // The plan of seed 0 is never played. It only fills the fields that prepareDevices()
        // reads, and its disturbances do not strike.
        Plan plan(0);
        plan.profile = plan_.profile;
        SeededRun kind(std::move(plan));
        kind.prepareDevices();
        seen = kind.afterwards();
    }
    return seen;
}
