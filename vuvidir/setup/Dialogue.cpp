/*
 * Runs a device's setup as a list of steps. takeStep() carries out the step at position_, and its
 * outcome, an answer from the peer or from the owner, leads to moveTo(), which arms stepTimer_ for
 * the next one. Requests go through send(), which activates the session on first use. Answers
 * gather in `draft`, whose settings finish() completes and sends once the session is secured. An
 * error leads to fail(), which hangs up, stops and then reports; after that over_ keeps further
 * steps from being taken.
 */
#include "vuvidir/setup/Dialogue.h"

#include <algorithm>

#include "platform/queues/Engine.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/setup/OwnState.h"
#include "vuvidir/setup/SetupSessionLog.h"

namespace setup {

namespace {

constexpr Duration listeningTime = 2s;      // for a code that is played
constexpr Duration transferCheckTime = 1s;  // between two looks at files that are still on their way
constexpr std::uint32_t allCodeWays = SFPINFlagScan | SFPINFlagSpoken | SFPINFlagAudio;

// By a copy, since the handler may destroy its owner.
template <class Handler>
void callOut(Handler handler, const auto&... arguments) {
    if (handler) handler(arguments...);
}

}  // namespace

void Dialogue::start(std::shared_ptr<Queue> queue, const SFDevice& peer, Handlers handlers) {
    CHECK(!hasStarted());
    queue_ = session_.dispatchQueue = std::move(queue);
    session_.peerDevice = peer;
    handlers_ = std::move(handlers);
    stepTimer_.emplace(queue_, [this] { takeStep(); });
    promptTimer_.emplace(queue_, [this] { prompt(offeredWays_, 0); });
    moveTo(0);
}

// A time that has passed counts as now. Clearing asked_ makes takeAnswer() refuse a late answer to
// the question that is being left.
void Dialogue::moveTo(std::size_t position, Instant time) {
    if (over_) return;
    position_ = position;
    asked_ = Question::none;
    promptTimer_->cancel();
    stepTimer_->armAt(std::max(time, queue_->engine.now()));
}

void Dialogue::takeStep() {
    while (steps_[position_].applies && !steps_[position_].applies(draft)) ++position_;
    const Step& step = steps_[position_];
    switch (step.act) {
        case Step::Act::tell: return tell(step);
        case Step::Act::follow: return follow(step);
        case Step::Act::check:
            // Empty settings are enough here to learn early whether the account or network is
            // lacking; finish() fills in the real ones.
            if (const Error lack = withAccountAndNetwork({}, kind_).error()) return fail(lack);
            return goOn();
        case Step::Act::pause: return pause();
        case Step::Act::proveCode: return proveCode();
        case Step::Act::proveOwner:
            return isProvenOwnDevice(session_.info()) ? goOn() : fail(SFStatusError(kSFStatusNotProven));
        // asked_ is set before the handler runs, so the owner may answer from inside it.
        case Step::Act::ask: return callOut(handlers_.ask, asked_ = step.question);
        case Step::Act::finish: return finish();
        case Step::Act::report:
            // A report in last place ends the dialogue: with 12 steps, the one at position 11 sets
            // over_, and moveTo() then does nothing. The handler is called last, as it may destroy
            // this object.
            over_ = position_ + 1 == steps_.size();
            moveTo(position_ + 1, queue_->engine.now() + step.lasts);
            return report(step.event, step.info ? step.info(draft) : Dictionary());
    }
}

void Dialogue::tell(const Step& step) {
    // The step lasts at least this long, counted from the request. With 3 s, an answer after 1 s
    // leads on at 3 s, and one after 5 s leads on at once.
    const Instant end = queue_->engine.now() + step.lasts;
    send({.verb = Request::Verb::step, .event = step.event}, [=, this](const Report& peer) {
        draft.peer = peer;
        moveTo(position_ + 1, end);
    });
    report(step.event);
}

void Dialogue::follow(const Step& step) {
    send({.verb = Request::Verb::step, .event = step.event}, [&](const Report& peer) {
        // The same step is taken again until the peer reports full progress: 0.4 asks once more
        // after step.lasts, 1 moves on after the same wait.
        moveTo(peer.progress < 1 ? position_ : position_ + 1, queue_->engine.now() + step.lasts);
        report(step.event,
               {{kSFSetupProgressKey, peer.progress}, {kSFSetupRemainingSecondsKey, peer.remainingSeconds}});
    });
}

void Dialogue::pause() {
    paused_ = handlers_.paused != nullptr;
    paused_ ? callOut(handlers_.paused) : goOn();
}

void Dialogue::resume() {
    // Dropping the handler lets a resume() that comes before the pause step count too: pause()
    // then goes straight on. The exchange makes a second call harmless to the position.
    handlers_.paused = nullptr;
    if (std::exchange(paused_, false)) goOn();
}

void Dialogue::proveCode() {
    session_.pairSetup(SFSession::StayPaired::no, [this](const Error& error) { error ? fail(error) : goOn(); });
}

// A code that is played is offered first, and is spoken once that way has been declined.
void Dialogue::prompt(std::uint32_t flags, std::int32_t throttleSeconds) {
    // The ways are kept before the declined ones are taken out, so that a later prompt can fall
    // back on another. The bits for a wrong or throttled try are left out, so a prompt repeated by
    // the timer doesn't carry them.
    offeredWays_ = flags & allCodeWays;
    flags &= ~declinedWays_;
    if (flags & SFPINFlagAudio) flags &= ~SFPINFlagSpoken;
    callOut(handlers_.promptForCode, flags, flags & SFPINFlagThrottled ? throttleSeconds : -1);
}

void Dialogue::promptAgain(std::uint32_t whileOffered) {
    if (isAt(Step::Act::proveCode) && offeredWays_ & ~declinedWays_ & whileOffered) promptTimer_->arm(listeningTime);
}

void Dialogue::decline(std::uint32_t ways) {
    declinedWays_ |= ways;
    // Ways may be declined before start(), when there is no timer yet.
    if (promptTimer_) promptTimer_->cancel();
}

void Dialogue::tryCode(std::string code) {
    if (isAt(Step::Act::proveCode)) session_.tryPIN(std::move(code));
}

void Dialogue::speakCode() {
    if (isAt(Step::Act::proveCode)) send({.verb = Request::Verb::speakCode});
}

bool Dialogue::takeAnswer(Question question) {
    // Each question takes one answer: the first clears asked_, so a repeated one is refused.
    if (over_ || asked_ != question) return false;
    asked_ = Question::none;
    return true;
}

void Dialogue::goBackTo(Question question) {
    // The walk back stays within an unbroken run of questions. From position 7, with questions at
    // 5 to 7 and another act at 4, it can reach 5 or 6.
    for (std::size_t at = position_; isAt(Step::Act::ask) && steps_[at].act == Step::Act::ask; --at)
        if (steps_[at].question == question && at != position_) return moveTo(at);
}

std::shared_ptr<AffinorFileTransferSession> Dialogue::fileTransfer() {
    // Until the session is secured and the peer has said that it migrates, this returns null;
    // later calls share one transfer.
    if (fileTransfer_ || !isSecured() || !draft.peer.migrates) return fileTransfer_;
    // The caller may keep the transfer longer than the dialogue lives, hence the guard. Each piece
    // is reported as taken when the peer has answered it; if its request fails, fail() ends the
    // transfer's channel instead.
    fileTransfer_ = std::make_shared<AffinorFileTransferSession>(
        queue_, lifetime_.guard([this](Dictionary piece, AffinorFileTransferSession::Completion taken) {
            send({.verb = Request::Verb::filePiece, .content = std::move(piece)},
                 [taken](const Report&) { taken({}); });
        }));
    fileTransfer_->targetID = session_.peerDevice.identifier.text();
    return fileTransfer_;
}

void Dialogue::sendAppEvent(Dictionary event) {
    if (isSecured()) send({.verb = Request::Verb::appEvent, .content = std::move(event)});
}

void Dialogue::finish() {
    // While files are on their way the same step is tried again every second, as confirmed() would
    // cut the transfer off.
    if (fileTransfer_ && fileTransfer_->isRunning()) return moveTo(position_, queue_->engine.now() + transferCheckTime);
    Result<Settings> settings = withAccountAndNetwork(draft.settings, kind_);
    if (!settings) return fail(settings.error());
    if (!isSecured()) return fail(SFStatusError(kSFStatusNotProven));
    send({.verb = Request::Verb::finish, .settings = *std::move(settings)}, [this](const Report&) { confirmed(); });
}

// From here on nothing can fail, and the peer may go.
void Dialogue::confirmed() {
    hangUp(SFStatusError(kSFStatusEnded));
    if (draft.home) {
        std::optional<SFHomeAccessory> speaker;
        if (kind_ == Kind::speaker) speaker = {draft.peer.name, session_.peerDevice.identifier, draft.peer.colour};
        // An error here is only logged, since the peer already has its settings and the remaining
        // steps still have to run.
        if (const Error error = SFHomeAddRoom(*draft.home, draft.settings.room, speaker).error())
            setupSessionLog.error("### The room could not be added to its home: %@", error);
    }
    goOn();
}

void Dialogue::connect() {
    session_.serviceIdentifier = kind_ == Kind::repair ? repairService : setupService;
    session_.errorHandler = [this](const Error& error) { fail(error); };
    session_.promptForPINHandler = [this](std::uint32_t flags, int seconds) { prompt(flags, seconds); };
    session_.receivedObjectHandler = [this](const SFSessionInfo&, const Dictionary& object) {
        // Only a phone's dialogue at its code step heeds this event. Scanning is declined first,
        // which also stops a repeated prompt, and the handler hears of it afterwards.
        if (kind_ != Kind::phone || !isAt(Step::Act::proveCode)) return;
        if (object.get(deviceEventKey, 0u) != SFSetupEventPINPair) return;
        decline(SFPINFlagScan);
        report(SFSetupEventPINPair);
    };
    session_.activateWithCompletion([this](const Error& error) {
        if (error) fail(error);
    });
}

void Dialogue::send(Request request, Answered answered) {
    // connected_ is set before connect() runs, so the session is activated once, however many
    // requests follow.
    if (!std::exchange(connected_, true)) connect();
    request.kind = kind_;
    session_.sendRequest({}, recordFields::encode(request),
                         [this, answered](const Error& error, const Dictionary&, const Dictionary& answer) {
                             if (error) return fail(error);
                             if (answered) answered(recordFields::decode<Report>(answer));
                         });
}

void Dialogue::report(std::uint32_t event, const Dictionary& info) const {
    setupSessionLog.info("%{public}s with %@", SFDeviceSetupProgressEventToString(event),
                         session_.peerDevice.identifier);
    callOut(handlers_.progress, event, info);
}

void Dialogue::fail(const Error& error) {
    if (over_) return;
    setupSessionLog.warning("### Failed: %{public}@", error);
    // Hanging up before stop() gives a running transfer the real reason. The second hang-up inside
    // stop() finds no transfer left to tell.
    hangUp(error);
    stop();
    // The guard must be made after stop(), which resets lifetime_. The report runs later on the
    // queue, so the owner isn't called from within the failing call, and a stop() in between drops
    // it.
    queue_->async(lifetime_.guard([this, error] {
        if (kind_ == Kind::phone && error.is(osStatusDomain, kSFStatusPeerCancelled))
            return report(SFSetupEventStopSetup);
        report(kind_ == Kind::phone ? SFSetupEventFinal : SFSetupEventError, {{kSFSetupErrorKey, archive(error)}});
    }));
}

void Dialogue::hangUp(const Error& reason) {
    session_.invalidate();
    // The member is emptied before the call, so the transfer is told of its end only once.
    if (const auto transfer = std::move(fileTransfer_)) transfer->channelEnded(reason);
}

void Dialogue::stop() {
    over_ = true;
    hangUp(SFStatusError(kSFStatusCancelled));
    // Before start() there are no timers to cancel, and stop() may be called even then.
    if (hasStarted()) {
        stepTimer_->cancel();
        promptTimer_->cancel();
    }
    lifetime_.reset();
}

}  // namespace setup
