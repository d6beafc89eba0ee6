/*
 * Runs the network work of one realm, one errand at a time. Requests are kept in the model or in
 * wishes_ and lead to proceed(), which asks nextStep() for a poll, a deed or a download and begins
 * it through newErrand(). The errand's answer passes through ended(), which sets the hold and the
 * retry time, and then proceed() chooses again. busyCount_ spans this work, and the host hears
 * only when it leaves or reaches zero. No errand begins before start().
 */
#include "platform/glimvar/MSEngine.h"

#include <algorithm>

#include "platform/jobs/Jobs.h"
#include "platform/queues/FreeSpace.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace glimvar {

using ether::albums::Answer;

namespace {

constexpr Duration stabilizationTime = 1s;
constexpr const char* configurationKey = "configuration";

Error notSignedIn() { return posixError(posix::accessDenied, "that person is not signed in"); }

std::string newDeedGUID() { return Device::current().random.uuid().text(); }

// Only what its maker may say, and only files of the library.
Result<Item> newItem(const Item& given, Date now) {
    TRY(given.checkBounds());
    const bool isComment = given.kind == Item::Kind::comment;
    if (given.albumGUID.size() > 64 || given.assetCollectionGUID.size() > 64)
        return posixError(posix::invalidArgument, "that is no GUID");
    // The item is built anew, so a field that the caller has set but that does not belong to the
    // kind is dropped. The date is the engine's, not the caller's.
    Item object{.kind = given.kind,
                .GUID = given.GUID,
                .albumGUID = given.albumGUID,
                .date = now,
                .isMine = given.kind != Item::Kind::access};
    if (given.kind == Item::Kind::album) object.name = given.name;
    if (given.kind == Item::Kind::access) object.address = given.address;
    if (isComment) object.assetCollectionGUID = given.assetCollectionGUID;
    if (isComment) object.text = given.text;
    if (given.kind != Item::Kind::collection) return object;
    for (const MSAsset& asset : given.assets) {
        // The opened file is not used; the call is a check, and one asset that fails it refuses
        // the whole item.
        TRY(openInPhotoLibrary(asset.path));
        object.assets.push_back({given.GUID, asset.type, Path(asset.path).filename(), asset.path});
    }
    return object;
}

}  // namespace

// stabilization_ is built from queue_, so queue_ has to stay declared before it. The host is
// stored here but not called.
MSEngine::MSEngine(Realm realm, MSEngineHost& host)
    : realm(realm),
      queue_(Program::current().mainQueue),
      file_(Program::current().shared<ModelFile>()),
      host_(host),
      stabilization_(queue_, [this] { stabilize(); }) {}

// Two overlapping holders take the count through 1, 2, 1 and 0, and the host hears one didUnidle
// and one didIdle.
void MSEngine::retainBusy() {
    if (busyCount_++ != 0) return;
    stabilization_.arm(stabilizationTime);
    host_.didUnidle();
}

// Has to match exactly one earlier retainBusy(), or the count no longer meets zero at the right
// moment.
void MSEngine::releaseBusy() {
    if (--busyCount_ != 0) return;
    stabilization_.arm(stabilizationTime);
    host_.didIdle();
}

// Callers keep the result in a local variable, so that the host sees no idle moment between giving
// up one errand and beginning the next.
Subscription MSEngine::holdBusy() {
    retainBusy();
    return Subscription([this] { releaseBusy(); });
}

// Poll::afterDeeds does not count as fetching; a running poll or a wanted Poll::first does.
bool MSEngine::isFetchingChanges() const {
    return isBusy() && (poll_ == Poll::first || (errand_ && errand_->isPoll()));
}

void MSEngine::stabilize() {
    // Compares with the state that was last told. If the engine went busy and idle again before
    // the timer fired, both are equal and the host hears nothing.
    if (std::exchange(stabilizedIsBusy_, isBusy()) != isBusy())
        isBusy() ? host_.stabilizedDidUnidle() : host_.stabilizedDidIdle();
}

Model MSEngine::modelForPersonID(const std::string& personID) const {
    return Model(file_, realm, isEnabled(personID) ? personID : "");
}

// Answers with what ended() has stored last and asks the service nothing.
std::optional<Dictionary> MSEngine::serverSideConfigurationForPersonID(const std::string& personID) const {
    return modelForPersonID(personID).setting(configurationKey).to<Dictionary>();
}

// Only what waits for a network alone may be due now: for anything else its job would start the program at once.
std::optional<Date> MSEngine::nextActivityDate() const {
    const Model model(file_, realm, signedInPersonID());
    if (model.personID.empty()) return std::nullopt;
    Circumstances at = circumstances(model, model.nextActivity(now()), model.nextDownload().has_value());
    at.mayWork = false;
    // Only this forecast reports downloads that were set aside; proceed() leaves the field alone.
    at.hasDownloadSetAside = !model.downloadsSetAside().empty();
    // A running errand is counted as a wanted poll, so that work under way is not overlooked in
    // the date.
    if (errand_) at.poll = Poll::first;
    return nextStep(at).until;
}

Circumstances MSEngine::circumstances(const Model& model, const std::optional<Activity>& activity,
                                      bool hasDownload) const {
    Circumstances at{.now = now(),
                     .poll = poll_,
                     .hasUnqueuedDeed = std::ranges::count(wishes_, false, &Wish::isQueued) > 0,
                     .hasDownload = hasDownload,
                     .mayDownload = hasDownload && host_.mayDownloadPersonID(model.personID),
                     .needsUser = host_.isWaitingForAuth() || !deviceHasEnoughDiskSpaceRemainingToOperate()};
    // A deed without a wait, or whose wait is over, is due now: at time 100, a wait until 90 gives
    // 100 and one until 130 gives 130.
    if (activity) at.deedDueAt = std::max(at.now, activity->waitsUntil(at.now).value_or(at.now));
    // retryAt_ is on the engine's own clock, so only the remaining time is carried over to wall
    // time. With 30 seconds left the result is now plus 30, even if the wall clock has been set
    // meanwhile.
    if (retryAt_) at.retryAt = at.now.plusSeconds(toSeconds(*retryAt_ - queue_->engine.now()));
    return at;
}

// running_ must be true before the poll at the end, whose proceed() would otherwise return at
// once. personID_ and hasNetwork_ are the values that factsChanged() compares with later.
void MSEngine::start() {
    running_ = true;
    factChanges_ = Facts().observeAny(queue_, [this] { factsChanged(); });
    personID_ = signedInPersonID();
    hasNetwork_ = hasNetworkFor(realm);
    pollForSubscriptionUpdatesForPersonID(personID_);
}

void MSEngine::stop() {
    running_ = false;
    factChanges_.cancel();
    giveUpErrand();
}

void MSEngine::factsChanged() {
    const bool isAnother = std::exchange(personID_, signedInPersonID()) != personID_;
    const bool networkChanged = std::exchange(hasNetwork_, hasNetworkFor(realm)) != hasNetwork_;
    // Any observed fact may call this, so one that touches neither the person nor the network must
    // not disturb the running errand.
    if (!isAnother && !networkChanged) return;
    const Subscription busy = holdBusy();
    giveUpErrand();
    // A queued wish hears that it is in progress, and its deed stays in the model; one that was
    // never queued ends here.
    completeWishes(posixError(posix::networkDown, "the network or the account has changed"));
    retryAt_.reset();
    if (isAnother) host_.personDidChange();
    // With the same person and no network there is nothing to begin; the network's return calls
    // this method again.
    if (isAnother || hasNetwork_) pollForSubscriptionUpdatesForPersonID(personID_);
}

// Unlike stop(), this keeps running_ and the observer, so retryOutstandingActivities() can lift
// the hold.
void MSEngine::stopAllActivities() {
    isHeldUp_ = true;
    giveUpErrand();
}

void MSEngine::stopAssetDownloadsForPersonID(const std::string& personID) {
    if (!isEnabled(personID) || host_.mayDownloadPersonID(personID) || !errand_ || !errand_->isDownload()) return;
    const Subscription busy = holdBusy();
    // Giving up a download asks for no poll, and the proceed() that follows consults the host
    // again about downloads.
    giveUpErrand();
    proceed();
}

// Lifts the hold left by stopAllActivities() or a failed errand. Files that were set aside for
// lack of room become candidates again. retryAt_ is not touched here.
void MSEngine::retryOutstandingActivities() {
    const Subscription busy = holdBusy();
    isHeldUp_ = false;
    if (const Model model = modelForPersonID(signedInPersonID()); !model.personID.empty())
        (void)model.wantWhatWasSetAside();
    proceed();
}

// The realms need different names, or one engine would remove the job that the other relies on.
std::string MSEngine::standingJobName() const {
    return std::string(preferenceDomain) + (realm == Realm::stream ? ".working" : ".as.working");
}

Result<void> MSEngine::wantWork() {
    if (holdsStandingJob_) return {};
    const Result<void> added = jobs::add({.name = standingJobName(), .standing = true});
    // After a failure this stays false, so the next call tries to add the job again.
    holdsStandingJob_ = !added.error();
    if (!added) glimvarLog.error("After a crash nothing will go on by itself: %{public}@", added.error());
    return added;
}

bool MSEngine::releaseStandingJob() {
    // Cleared even if the removal fails, so that a later wantWork() adds the job again.
    holdsStandingJob_ = false;
    const Error error = jobs::remove(standingJobName()).error();
    if (error) glimvarLog.error("The standing job stays: %{public}@", error);
    return !error;
}

// The common way back to work. A failure to get the standing job or to take over former data is
// logged and does not prevent the poll.
void MSEngine::pollForSubscriptionUpdatesForPersonID(const std::string& personID) {
    if (!isEnabled(personID)) return;
    (void)wantWork();
    // Set before proceed() runs, which reads it. If an errand is under way, the wish for a poll
    // stays until that errand has ended.
    poll_ = Poll::first;
    const Model model(file_, realm, personID);
    if (const Error error = model.takeOverFormer().error())
        glimvarLog.error("What the account had before stays aside: %{public}@", error);
    (void)model.tryAgain(now());
    retryOutstandingActivities();
}

void MSEngine::pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(const std::string& personID) {
    if (!isEnabled(personID)) return;
    host_.didReceivePushNotificationForPersonID(personID);
    pollForSubscriptionUpdatesForPersonID(personID);
}

// All deeds are checked before the model is touched, so a single improper one refuses the whole
// list. The standing job comes before the commit: if it cannot be had, nothing is stored that a
// crash could leave lying.
Result<void> MSEngine::enqueue(const std::string& personID, std::vector<Deed> deeds) {
    const auto commit = [&]() -> Result<void> {
        if (!isEnabled(personID)) return notSignedIn();
        for (Deed& deed : deeds) {
            if (deed.GUID.empty()) deed.GUID = newDeedGUID();
            // Clearing the stream, or a deed with a token digest, needs no object GUID. The limit
            // on the name holds for these too.
            const bool needsNoGUID = deed.verb == Deed::Verb::clearStream || !deed.tokenDigest.empty();
            // Replaced before the checks below, so that they judge the item that will be stored.
            if (deed.verb == Deed::Verb::add) deed.object = TRY(newItem(deed.object, now()));
            if ((!needsNoGUID && !isProperGUID(deed.object.GUID)) || deed.object.name.size() > nameSizeMax)
                return posixError(posix::invalidArgument, "the GUID or the name is improper");
        }
        TRY(wantWork());
        return Model(file_, realm, personID).enqueue(deeds);
    };
    const Error error = commit().error();
    if (error) {
        glimvarLog.error("A request is not taken: %{public}@", error);
        return error;
    }
    const Subscription busy = holdBusy();
    // Asked only after the commit, because the new deeds may have taken back what is running.
    if (errand_ && errand_->wasTakenBack()) giveUpErrand();
    retryOutstandingActivities();
    return {};
}

void MSEngine::enqueue(const std::string& personID, Deed deed, Completion completion) {
    deed.GUID = newDeedGUID();
    // Added before the call below, which may reach proceed() and complete wishes before it
    // returns. The GUID is set earlier still, so that the wish and the queued deed share it.
    wishes_.push_back({deed, completion, true});
    if (const Error error = enqueue(personID, {std::move(deed)}).error()) {
        // The inner enqueue() fails only before it goes on to proceed(), so the last wish is still
        // the one added above.
        wishes_.pop_back();
        completion({.outcome = Answer::Outcome::refused, .error = error});
    }
}

void MSEngine::performAtOnce(const std::string& personID, Deed deed, Completion completion) {
    if (!isEnabled(personID)) return completion({.outcome = Answer::Outcome::refused, .error = notSignedIn()});
    // This wish lives in memory alone, and perform() takes it ahead of the stored deeds.
    wishes_.push_back({std::move(deed), std::move(completion), false});
    pollForSubscriptionUpdatesForPersonID(personID);
}

void MSEngine::completeWishes(const Error& why) {
    // wishes_ is emptied before the first completion runs, so a completion may add a new wish
    // without disturbing the loop.
    for (const Wish& wish : std::exchange(wishes_, {}))
        wish.completion({.outcome = Answer::Outcome::tryAgain,
                         .error = wish.isQueued ? posixError(posix::inProgress, "it is queued") : why});
}

Result<void> MSEngine::changeAndResume(const std::string& personID,
                                       const std::function<Result<void>(const Model&)>& change) {
    if (!isEnabled(personID)) return notSignedIn();
    const Subscription busy = holdBusy();
    (void)wantWork();
    // Given up before the change, so that no answer to the old state is applied to the changed
    // model. The poll below follows even when the change fails, as the errand is gone either way.
    giveUpErrand();
    const Result<void> changed = change(Model(file_, realm, personID));
    if (!changed) glimvarLog.error("The model cannot be changed: %{public}@", changed.error());
    // What was given up may have reached the service, which pushes only to other devices.
    pollForSubscriptionUpdatesForPersonID(personID);
    return changed;
}

void MSEngine::cancelActivitiesForPersonID(const std::string& personID) {
    (void)changeAndResume(personID, [this](const Model& model) {
        for (const Wish& wish : std::exchange(wishes_, {}))
            wish.completion({.outcome = Answer::Outcome::refused, .error = posixError(posix::cancelled)});
        return model.cancelActivities();
    });
}

void MSEngine::resetSync(const std::string& personID) {
    // The host hears of the reset only if the model has taken it.
    if (changeAndResume(personID, &Model::beginReset)) host_.didReceiveGlobalResetSyncForPersonID(personID);
}

void MSEngine::forget(const std::string& personID) {
    const Subscription busy = holdBusy();
    // The host is told while the model still holds the person's data.
    host_.didDestroyStateMachineForPersonID(personID);
    // The errand, the wishes and the retry time belong to the current person; for anyone else only
    // the model is cleared.
    if (personID == personID_) {
        giveUpErrand();
        for (const Wish& wish : std::exchange(wishes_, {}))
            wish.completion({.outcome = Answer::Outcome::refused, .error = posixError(posix::cancelled)});
        // Must come after giveUpErrand(), which may just have set Poll::first.
        poll_ = Poll::none;
        retryAt_.reset();
    }
    if (const Error error = Model(file_, realm, personID).forget().error())
        glimvarLog.error("A person is not forgotten: %{public}@", error);
}

void MSEngine::proceed() {
    // While an errand runs there is nothing to choose; its end calls proceed() again.
    if (!running_ || errand_) return;
    const Model model(file_, realm, signedInPersonID());
    const bool mayWork = !model.personID.empty() && !isHeldUp_ && !host_.isPaused() && hasNetworkFor(realm) &&
                         deviceHasEnoughDiskSpaceRemainingToOperate();
    const std::optional<Activity> activity = model.nextActivity(now());
    // Not looked for unless work is allowed, since the search may set files aside in the model.
    const std::optional<Download> download = mayWork ? nextDownloadWithRoom(model) : std::nullopt;
    Circumstances at = circumstances(model, activity, download.has_value());
    at.mayWork = mayWork;
    switch (nextStep(at).kind) {
        case Step::Kind::poll: return poll(model);
        // The step may be due to an unqueued wish alone. The activity is then empty, and perform()
        // puts the wish in its place.
        case Step::Kind::deed: return perform(model, activity.value_or(Activity()));
        case Step::Kind::download: (void)wantWork(); return newErrand(model).download(*download);
        case Step::Kind::rest:
        case Step::Kind::wait: break;
    }
    // No step can begin now, so the completions are told instead of being left to wait.
    completeWishes(posixError(posix::networkDown, "the album service cannot be reached now"));
    if (!mayWork) return;
    // Work was allowed and no step was left to begin, so the growing delay is forgotten. The next
    // failure reads 0 and starts from retrySecondsMin.
    retryAt_.reset();
    if (!model.setting(retrySecondsKey).isNull()) (void)model.setSetting(retrySecondsKey, {});
}

void MSEngine::poll(const Model& model) {
    // Cleared before the errand begins, so that a poll requested while it runs is not lost.
    poll_ = Poll::none;
    const std::string epoch = model.position().epoch;
    newErrand(model, [this, epoch, personID = model.personID](const Answer& page) {
        if (page.hasMore) poll_ = Poll::first;
        host_.didReceiveChanges(personID, page);
        // A change from one epoch to another is told as a reset; going from no epoch to a first
        // one is not.
        if (page.position.epoch != epoch && !epoch.empty()) host_.didReceiveGlobalResetSyncForPersonID(personID);
    }).poll();
}

void MSEngine::perform(const Model& model, const Activity& activity) {
    const auto unqueued = std::ranges::find(wishes_, false, &Wish::isQueued);
    const Activity next = unqueued != wishes_.end() ? Activity{.deed = unqueued->deed} : activity;
    // willPerform() is asked before the errand begins, and the task it returns runs only if the
    // service has done the deed.
    newErrand(model, [this, deed = next.deed, follows = host_.willPerform(model, next.deed)](const Answer& answer) {
        // The maximum keeps a wanted poll of higher rank from being replaced.
        poll_ = std::max(poll_, Poll::afterDeeds);
        if (follows && answer.outcome == Answer::Outcome::done) follows();
        const auto wish =
            std::ranges::find_if(wishes_, [&](const Wish& each) { return pack(each.deed) == pack(deed); });
        if (wish == wishes_.end()) return;
        // Copied and erased before the call, because the completion may change wishes_ and
        // invalidate the iterator.
        const Completion completion = wish->completion;
        wishes_.erase(wish);
        completion(answer);
    }).perform(next);
}

std::optional<Download> MSEngine::nextDownloadWithRoom(const Model& model) const {
    // If the free space cannot be told, it counts as unlimited and the download is tried.
    const std::int64_t room = spaceAboveReserve(storeFolder()).valueOr(INT64_MAX);
    const std::optional<Download> next = host_.nextDownload(model);
    // The room is signed and can be negative; a plain comparison with an unsigned size could turn
    // it into a huge number.
    if (!next || std::cmp_less_equal(next->asset.receipt.size, room)) return next;
    glimvarLog.notice("A file waits for room: it has %llu bytes", next->asset.receipt.size);
    // With room for 500 bytes and files of 800 and 300, the first is set aside and the second can
    // be chosen. If that cannot be stored, nothing is downloaded, or the same file would come up
    // again.
    return model.setAsideLargerThan(room) ? host_.nextDownload(model) : std::nullopt;
}

// `after` hears only of an answer that settles the matter.
Errand& MSEngine::newErrand(const Model& model, Completion after) {
    if (!line_) line_.emplace([this] { pollForSubscriptionUpdatesForPersonID(personID_); });
    // This count belongs to errand_ and is released wherever errand_ is reset.
    retainBusy();
    ++errandsBegun_;
    errand_ = std::make_unique<Errand>(model, *line_, [this, model, after = std::move(after)](const Answer& answer) {
        // It counts as running until all is told, so that no hook begins the next one.
        const std::uint64_t own = errandsBegun_;
        const Subscription busy = holdBusy();
        if (after && (answer.outcome == Answer::Outcome::done || answer.outcome == Answer::Outcome::refused))
            after(answer);
        ended(model, answer);
        // A hook may have given up this errand and begun another. If this was number 7 and the
        // count is now 8, errand_ is the new one and must stay, with its busy count.
        if (errand_ && errandsBegun_ == own) {
            errand_.reset();
            releaseBusy();
        }
        proceed();
    });
    return *errand_;
}

void MSEngine::ended(const Model& model, const Answer& answer) {
    using enum Answer::Outcome;
    const std::string& personID = model.personID;
    if (answer.error) glimvarLog.notice("An errand has ended with %{public}@", answer.error);
    // Either outcome stops further errands until a retry lifts the hold, and the first one then is
    // a poll.
    if (answer.outcome == tryAgain || answer.outcome == needsPassword) {
        isHeldUp_ = true;
        poll_ = Poll::first;
    }
    if (answer.outcome == tryAgain) {
        // A damaged store keeps no number, and waits for the user.
        const double last = model.setting(retrySecondsKey).to<double>().value_or(0);
        // The delay doubles from retrySecondsMin up to one day: after 50000 seconds, twice that is
        // 100000, which is cut to 86400. The number is kept in the model, so it outlasts a
        // restart, unlike retryAt_.
        const double seconds =
            isDamage(answer.error) ? Date::secondsPerDay : std::clamp(2 * last, retrySecondsMin, Date::secondsPerDay);
        (void)model.setSetting(retrySecondsKey, seconds);
        retryAt_ = later(queue_->engine.now(), fromSeconds(seconds));
    } else if (answer.outcome == needsPassword) {
        host_.didReceiveAuthenticationFailureForPersonID(personID);
    } else if (answer.outcome == quotaExceeded) {
        host_.didExceedPublishQuotaForPersonID(personID, now().plusSeconds(answer.retrySeconds));
    }
    // Only an answer that brings a configuration is taken as proof that the person was accepted.
    if (answer.configuration.empty()) return;
    host_.didReceiveAuthenticationSuccessForPersonID(personID);
    // The host hears of a configuration only if it differs from the stored one and has been saved.
    if (model.setting(configurationKey) != Value(answer.configuration) &&
        model.setSetting(configurationKey, answer.configuration))
        host_.didReceiveNewServerSideConfigurationForPersonID(personID);
}

void MSEngine::giveUpErrand() {
    if (!errand_) return;
    // A poll or deed that is cut off leaves open what the service has seen, so a poll comes next;
    // a download needs none.
    if (!errand_->isDownload()) poll_ = Poll::first;
    errand_.reset();
    releaseBusy();
}

}  // namespace glimvar
