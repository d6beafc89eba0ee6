/*
 * Follows the transfers coming to this device and settles each by accepting it, asking the person
 * or declining it. Observer events keep one entry per transfer in open_; advance() does what needs
 * no answer, and askNextQuestion() puts one question at a time, noted in asked_. conclude() tells
 * the outcome and drops the entry, while concluded_ holds identifiers whose later events are to be
 * passed over. After end() no more questions are asked, and the given task runs once open_ is
 * empty.
 */
#include "tools/beam/IncomingTransfers.h"

#include <algorithm>
#include <map>

#include "platform/apps/ShippedApps.h"
#include "tools/beam/DownloadsCheck.h"
#include "tools/beam/ReceiveTexts.h"
#include "tools/beam/Texts.h"
#include "tools/cli/Commands.h"
#include "vuvidir/OperationKeys.h"

namespace {

using State = SFFlicketTransferState;

constexpr double loggedProgressBytesMin = 20e6;  // less is over before anybody has read of it

bool keepsFiles(const SFFlicketAction& action) {
    return action.actionIdentifier == kFilesAppBundleID || action.actionIdentifier == kSFFlicketActionNimbrelDrive;
}

// The action that keeps the items as files; else the first that accepts them. Nobody has seen the links that are
// accepted without an answer, so none is opened.
const SFFlicketAction* acceptingAction(const SFFlicketTransfer& transfer, IncomingTransfers::Accept accept) {
    const SFFlicketAction* first = nullptr;
    for (const SFFlicketAction& action : transfer.possibleActions()) {
        const bool keepsLinks = action.actionIdentifier == kSFFlicketActionKeepLinks;
        // With an app first and Files second, Files is returned although the app was already
        // remembered. Keeping links gets this preference only when everything is accepted unasked.
        if (keepsFiles(action) || (keepsLinks && accept == IncomingTransfers::Accept::all)) return &action;
        if (!first && action.shouldUpdateUserResponse) first = &action;
    }
    return first;
}

bool waitsForAnswer(const SFFlicketTransfer& transfer) {
    const State state = transfer.transferState;
    // Items may be arriving, or have arrived, before anybody has answered, so these states still
    // wait for one.
    return transfer.userResponse() == SFFlicketUserResponse::none &&
           (state == State::waitingForAnswer || state == State::receiving || state == State::received);
}

bool isBeingPutInPlace(const SFFlicketTransfer& transfer) {
    const State state = transfer.transferState;
    return transfer.userResponse() == SFFlicketUserResponse::accepted &&
           (state == State::received || state == State::actionRunning);
}

// It is dismissed at once, and what has become of it is told when it is gone.
bool hasFailed(const SFFlicketTransfer& transfer) {
    return transfer.transferState == State::cancelled || transfer.transferState == State::failed;
}

// A transfer from the person's own devices is never a stranger's, even without a verifiable
// identity.
bool isStrangers(const SFFlicketTransfer& transfer) {
    return !transfer.metaData.senderIsMe && !transfer.metaData.isVerifiableIdentity;
}

// The daemon runs a chosen action as soon as all has arrived, unless the lock screen is up.
bool waitsForUnlock(const SFFlicketTransfer& transfer) {
    const auto& chosen = transfer.selectedAction();
    return transfer.transferState == State::received && chosen && chosen->requiresUnlockedUI;
}

}  // namespace

IncomingTransfers::IncomingTransfers(Accept accept, Task inputEnded)
    : accept_(accept),
      inputEnded_(std::move(inputEnded)),
      observer_({.updated = std::bind_front(&IncomingTransfers::updated, this),
                 .removed = std::bind_front(&IncomingTransfers::removed, this),
                 .interrupted = [this] { interrupted(); },
                 .progressed = std::bind_front(&IncomingTransfers::progressed, this)}) {}

// The pointer is good only while the entry stays in open_; null means that the transfer is not
// followed here.
IncomingTransfers::Incoming* IncomingTransfers::find(const std::string& identifier) {
    const auto found =
        std::ranges::find(open_, identifier, [](const Incoming& open) { return open.transfer.identifier; });
    return found == open_.end() ? nullptr : &*found;
}

void IncomingTransfers::updated(const SFFlicketTransfer& transfer) {
    if (concluded_.contains(transfer.identifier) || isLeftToOthers(transfer.identifier)) return;
    Incoming* known = find(transfer.identifier);
    Incoming& incoming = known ? *known : open_.emplace_back();
    incoming.transfer = transfer;
    // Types are gathered over all updates, as the outcome is worded from everything seen and not
    // just from the last update.
    incoming.typesSoFar |= transfer.metaData.transferTypes;
    // The question may have been settled by this very update, for instance by a cancellation. The
    // new state has to be stored first, since hasQuestion() reads it.
    if (!hasQuestion(incoming)) withdrawQuestionAbout(transfer.identifier);

    const bool completed =
        transfer.transferState == State::completed || transfer.transferState == State::completedAndKept;
    if (completed) {
        // Noted before the outcome is told, so that neither a further update nor the removal tells
        // it again.
        concluded_.insert(transfer.identifier);
        if (transfer.transferState == State::completedAndKept)
            answer(incoming, false);  // else it would wait for "Open"
        return conclude(transfer);
    }
    advance(incoming);
    askNextQuestion();
}

void IncomingTransfers::removed(const SFFlicketTransfer& transfer) {
    // A transfer already concluded is only forgotten here. Any other that was followed gets its
    // outcome told now, which is how failures and cancellations are reported.
    if (!concluded_.erase(transfer.identifier) && !isLeftToOthers(transfer.identifier)) conclude(transfer);
}

void IncomingTransfers::progressed(const std::string& identifier, const Dictionary& progress) {
    Incoming* incoming = find(identifier);
    if (!incoming || incoming->transfer.metaData.rawFiles.empty()) return;
    // Without a status line each report would add to the output, so only large transfers are
    // shown: a total of 5e6 bytes is passed over, one of 20e6 is not. A missing total counts as 0.
    if (terminal_->showsStatus() || progress.get(kSFOperationTotalBytesKey, 0.0) >= loggedProgressBytesMin)
        incoming->progress.show(progress);
}

void IncomingTransfers::interrupted() {
    // The pending question refers to an entry, so it has to go before the entries do.
    if (asked_) withdrawQuestionAbout(*asked_);
    if (!open_.empty())
        terminal_->print("Stopped: conveyd has ended. What had arrived whole is saved at its next start.");
    open_.clear();
    concluded_.clear();
    endIfIdle();
}

// Does what needs no answer from the person.
void IncomingTransfers::advance(Incoming& incoming) {
    const SFFlicketTransfer& transfer = incoming.transfer;
    const State state = transfer.transferState;
    // The order of these checks matters. A declined transfer stops here, so later updates do not
    // trigger its cancel action again.
    if (transfer.userResponse() == SFFlicketUserResponse::declined) return;
    // The comparison relies on the order of the states: when ending, whatever has not arrived
    // whole is given up, even if it was accepted before.
    if (hasFailed(transfer) || (ending_ && state <= State::receiving)) return answer(incoming, false);
    // Left for askNextQuestion(); without this return the next line would accept the items before
    // the person had chosen.
    if (appToAskAbout(incoming)) return;
    if (transfer.needsAction()) return answer(incoming, true);
    if (waitsForAnswer(transfer)) return offer(incoming);
    // The exchange stands behind the state check, so the flag is set only when the line is really
    // printed, and then just once.
    if (state == State::receiving && !std::exchange(incoming.toldOfProgress, true))
        terminal_->print(descriptionText(transfer));
    if (waitsForUnlock(transfer) && !std::exchange(incoming.toldOfLock, true)) {
        // Without an earlier line about this transfer, "It has arrived" would not say what has.
        const bool cameEarlier = !incoming.wasShown && !incoming.toldOfProgress;
        terminal_->print((cameEarlier ? descriptionText(transfer) + " " : "") + "It has arrived, and waits for " +
                         cli::toType("device unlock") + ".");
    }
    if (isBeingPutInPlace(transfer) && transfer.error && !std::exchange(incoming.toldOfObstacle, true))
        terminal_->print("It has arrived, and is saved as soon as that is possible: " + transfer.error.text + ".");
}

void IncomingTransfers::offer(Incoming& incoming) {
    const bool acceptable = acceptingAction(incoming.transfer, accept_) != nullptr;
    // What the person can accept is left to askNextQuestion(). What no action can accept is shown
    // and declined here, even when answers are asked for.
    if (incoming.answered || (acceptable && accept_ == Accept::onAnswer)) return;
    terminal_->print(offerText(incoming.transfer));
    incoming.wasShown = true;
    answer(incoming, acceptable);
}

void IncomingTransfers::answer(Incoming& incoming, bool accepted) {
    // From here on hasQuestion() no longer counts the offer as open, whichever action is triggered
    // below.
    incoming.answered = true;
    incoming.declined = !accepted;
    if (const SFFlicketAction* action = accepted ? acceptingAction(incoming.transfer, accept_) : nullptr)
        observer_.triggerAction(*action);
    else if (incoming.transfer.cancelAction)
        observer_.triggerAction(*incoming.transfer.cancelAction);
}

void IncomingTransfers::answerAboutApp(Incoming& incoming, const SFFlicketAction& app, bool wanted) {
    if (wanted) {
        incoming.choseApp = true;
        return observer_.triggerAction(app);
    }
    // With apps A and B and Files possible, refusing A leads to the question about B. Refusing B
    // too leaves no app to ask about, so advance() accepts and the items are kept in Files.
    incoming.refusedApps.insert(app.actionIdentifier);
    advance(incoming);
}

// One line tells of them all.
void IncomingTransfers::declineAllStrangers() {
    std::size_t count = 0;
    for (auto open = open_.begin(); open != open_.end();) {
        // The iterator moves on before the entry is erased. The identifier goes into concluded_,
        // so the daemon's later events about it print no line of their own.
        const auto offer = open++;
        if (!isStrangersOffer(*offer)) continue;
        ++count;
        answer(*offer, false);
        concluded_.insert(offer->transfer.identifier);
        open_.erase(offer);
    }
    terminal_->print("Declined " + countText(count, "question") + ". Nothing was kept.");
}

void IncomingTransfers::conclude(const SFFlicketTransfer& transfer) {
    // The question's callback points to the entry that is erased below, so it is withdrawn first.
    // The transfer passed in must not be the entry's own copy, as it is still read during the
    // removal.
    withdrawQuestionAbout(transfer.identifier);
    const Incoming* known = find(transfer.identifier);
    // A cancelled transfer is told of only if the person has seen something of it; otherwise the
    // line would speak of something unknown.
    const bool isNews =
        transfer.transferState != State::cancelled || (known && (known->wasShown || known->toldOfProgress));
    if (isNews)
        for (const std::string& line : outcomeLines(transfer, known ? known->typesSoFar : 0, known && known->declined))
            terminal_->print(line);
    // The folder was fine when the command began, but may have gone since.
    if (transfer.transferState == State::failed &&
        transfer.failureReason == SFFlicketTransferFailureReason::transferFailed)
        if (const auto usable = checkDownloadsFolder(); !usable)
            terminal_->print("This device " + usable.error().text + ".");
    someCameInPart_ |= transfer.leftOut.count > 0;
    // Done after the outcome lines, which still read the entry. Only then can the next question be
    // chosen and idleness be judged.
    open_.remove_if([&](const Incoming& open) { return open.transfer.identifier == transfer.identifier; });
    askNextQuestion();
    endIfIdle();
}

std::optional<SFFlicketAction> IncomingTransfers::appToAskAbout(const Incoming& incoming) const {
    // With everything accepted unasked, when ending, or once an app is chosen, there is no
    // question about apps, and advance() goes on to accept.
    if (accept_ == Accept::all || ending_ || incoming.choseApp || !incoming.transfer.needsAction()) return {};
    const auto& actions = incoming.transfer.possibleActions();
    const auto app = std::ranges::find_if(actions, [&](const SFFlicketAction& action) {
        return !keepsFiles(action) && !incoming.refusedApps.contains(action.actionIdentifier);
    });
    return app == actions.end() ? std::nullopt : std::optional(*app);
}

bool IncomingTransfers::hasQuestion(const Incoming& incoming) const {
    // A transfer can raise two questions in turn: first whether to accept it, and later, when it
    // needs an action, which app is to open it.
    return waitsForAnswer(incoming.transfer) ? !incoming.answered : appToAskAbout(incoming).has_value();
}

bool IncomingTransfers::isStrangersOffer(const Incoming& incoming) const {
    return waitsForAnswer(incoming.transfer) && hasQuestion(incoming) && isStrangers(incoming.transfer);
}

// Strangers' offers come last. Of equal ones it is the oldest of the address with the fewest, so that nobody has to
// wait behind somebody else's flood of questions.
IncomingTransfers::Incoming* IncomingTransfers::nextToAsk() {
    std::vector<Incoming*> waiting;
    std::map<std::string_view, int> counts;
    for (Incoming& open : open_) {
        if (!hasQuestion(open)) continue;
        waiting.push_back(&open);
        ++counts[open.transfer.metaData.senderAddress];
    }
    if (waiting.empty()) return nullptr;
    // False sorts before true, which puts strangers' offers last. With three questions from one
    // address and one from another, the single one is asked first. Of equals, min takes the first,
    // and new entries are appended at the end, so that is the oldest.
    return std::ranges::min(waiting, {}, [&](Incoming* open) {
        return std::pair(isStrangersOffer(*open), counts[open->transfer.metaData.senderAddress]);
    });
}

void IncomingTransfers::askNextQuestion() {
    // A failed transfer stays in open_ until its removal; conclude() then tells of it and calls
    // this again, so no question is lost.
    const bool tellsOfFailureFirst = std::ranges::any_of(open_, hasFailed, &Incoming::transfer);
    Incoming* next = asked_ || ending_ || tellsOfFailureFirst ? nullptr : nextToAsk();
    if (!next) return;

    asked_ = next->transfer.identifier;
    next->wasShown = true;
    const std::optional<SFFlicketAction> app = appToAskAbout(*next);
    const std::string question = app ? openText(next->transfer, *app) : offerText(next->transfer) + " Accept?";
    // The callback keeps a pointer to the entry, so whoever removes an entry must first withdraw
    // its question, and open_ must not move its entries when others come or go.
    const auto answered = [this, next, app](std::optional<bool> yes) {
        asked_.reset();
        // No value means that the input has ended. The transfer stays unanswered, and no further
        // question is put.
        if (!yes) return inputEnded_();
        if (app)
            answerAboutApp(*next, *app, *yes);
        else
            answer(*next, *yes);
        askNextQuestion();
    };
    if (!isStrangersOffer(*next)) return terminal_->askYesOrNo(question, answered);
    // The count includes the offer being asked about, so the choice for all strangers is worded
    // only from the second offer on.
    const auto offers = std::ranges::count_if(open_, [this](const Incoming& open) { return isStrangersOffer(open); });
    terminal_->askYesOrNo(question, answered, {"none", offers > 1 ? "to all strangers" : "", [this] {
                                                   asked_.reset();
                                                   declineAllStrangers();
                                                   askNextQuestion();
                                               }});
}

void IncomingTransfers::withdrawQuestionAbout(const std::string& identifier) {
    // Callers may pass any identifier; a question about another transfer stays up.
    if (asked_ != identifier) return;
    asked_.reset();
    terminal_->withdrawQuestion();
}

void IncomingTransfers::end(Task done) {
    if (asked_) withdrawQuestionAbout(*asked_);
    // This has to come before ending_ is set, because appToAskAbout() finds nothing once it is,
    // and open questions about apps would not be recognised as such.
    if (others_.remainWithoutUs()) leaveToOthers();
    ending_ = true;
    // Stored before the entries are advanced, so that it is in place when the last of them is
    // concluded. Advancing declines what is incomplete and accepts what has arrived and needs an
    // action.
    ended_ = std::move(done);
    for (Incoming& incoming : open_) advance(incoming);
    endIfIdle();
}

// All but what was accepted here, and needs no further answer.
void IncomingTransfers::leaveToOthers() {
    const auto isOpenQuestion = [this](const Incoming& incoming) { return hasQuestion(incoming); };
    if (std::ranges::any_of(open_, isOpenQuestion))
        terminal_->print("Another \"beam receive\" of this device still asks.");
    open_.remove_if([&](const Incoming& incoming) { return !incoming.answered || isOpenQuestion(incoming); });
    othersGoOn_ = true;
}

// Once the others go on, whatever has no entry here is theirs, including transfers that come
// later.
bool IncomingTransfers::isLeftToOthers(const std::string& identifier) { return othersGoOn_ && !find(identifier); }

void IncomingTransfers::tellOfUnfinished() const {
    if (std::ranges::any_of(open_, isBeingPutInPlace, &Incoming::transfer))
        terminal_->print("What has arrived is not in its place yet. That goes on without this command.");
}

void IncomingTransfers::endIfIdle() {
    // ended_ is emptied before the task is called, so it runs only once even if it leads back
    // here.
    if (open_.empty() && ended_) std::exchange(ended_, nullptr)();
}
