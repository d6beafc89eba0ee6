#include "courierd/pairing/PairingAttempt.h"

#include "courierd/Part.h"

namespace pairing {

namespace messages = ether::pairings;

namespace {

Error failedBecause(std::string reason) { return posixError(posix::connectionAborted, std::move(reason)); }

}  // namespace

Attempt::Attempt(std::shared_ptr<Queue> queue, Book& book, Role role, const Uuid& code, Duration configureTime,
                 Done done)
    : book_(book),
      role_(role),
      configureTime_(configureTime),
      done_(std::move(done)),
      timer_(queue, [this] { settle(timeIsUp()); }),
      client_(ether::ServiceID::pairing, queue,
              {.connected = [this, code] { client_.send(messages::Offer{code}); },
               .received = [this](const ether::Frame& frame) { received(frame); },
               .lost = [this](const Error&) { abort("the neighbourhood is out of reach"); }}) {
    timer_.arm(answerLimit);
}

void Attempt::abort(const std::string& reason) { settle(failedBecause(reason)); }

void Attempt::received(const ether::Frame& frame) {
    if (const auto aborted = frame.as<messages::Abort>()) return abort(aborted->reason);
    if (const auto meeting = frame.as<messages::Met>(); meeting && !met_) return settle(met(*meeting));
    if (const auto step = frame.as<messages::Step>(); step && met_)
        settle(role_ == Role::watch ? followPhone(step->stage) : followWatch(step->stage));
}

Result<void> Attempt::met(const messages::Met& meeting) {
    if (meeting.peer.deviceClass != (role_ == Role::phone ? "watch" : "phone"))
        return failedBecause("only a phone and a watch can be paired");
    if (book_.find(meeting.pairingID)) return failedBecause("the pairing ID is in use");
    met_ = meeting;
    if (role_ == Role::phone) return {};

    timer_.cancel();  // from here on the phone keeps the time
    TRY(list());
    client_.send(messages::Step{Stage::listed});
    return {};
}

Result<void> Attempt::list() {
    for (const Pairing& known : book_.registry().pairings) {
        if (known.peer == met_->peer.id) return failedBecause("they are paired already");
        if (role_ == Role::watch) return failedBecause("the watch is paired with " + known.profile.name);
    }
    return book_.begin(met_->pairingID, met_->peer);
}

Result<void> Attempt::followPhone(Stage asked) {
    if (asked != (stage() == Stage::listed ? Stage::configuring : Stage::paired))
        return failedBecause("the phone is out of step");
    TRY(book_.advance(met_->pairingID, asked));
    client_.send(messages::Step{asked});
    return {};
}

Result<void> Attempt::followWatch(Stage reached) {
    if (reached == Stage::listed && !stage()) {
        TRY(list());
        client_.send(messages::Step{Stage::configuring});
        return {};
    }
    if (reached == Stage::configuring && stage() == Stage::listed) {
        timer_.arm(configureTime_);
        return book_.advance(met_->pairingID, reached);
    }
    if (reached == Stage::paired && stage() == Stage::committing) return book_.advance(met_->pairingID, reached);
    return failedBecause("the watch is out of step");
}

Result<void> Attempt::timeIsUp() {
    if (stage() != Stage::configuring) return failedBecause("the other device does not answer");
    TRY(book_.advance(met_->pairingID, Stage::committing));
    client_.send(messages::Step{Stage::paired});
    timer_.arm(answerLimit);
    return {};
}

std::optional<Stage> Attempt::stage() const {
    const Pairing* pairing = met_ ? book_.find(met_->pairingID) : nullptr;
    return pairing ? std::optional(pairing->stage) : std::nullopt;
}

// After each event: ends the attempt if that has failed, or was the last.
void Attempt::settle(const Result<void>& step) {
    if (step && stage() != Stage::paired) return;
    if (!step) {
        courierd::courierLog.notice("Pairing has failed: %{public}s", step.error().text);
        client_.send(messages::Abort{step.error().text});
        if (stage()) std::ignore = book_.end(met_->pairingID, Book::Origin::here);
    }
    if (const Done done = std::exchange(done_, nullptr)) done(step.error());
}

}  // namespace pairing
