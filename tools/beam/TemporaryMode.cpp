/*
 * Asks the daemon for a mode over a connection that this object holds, and follows what the daemon
 * reports. Until `done_` has been called, reports lead to that one answer; afterwards they lead to
 * sentences through `changed_`. `limit_` ends the wait for an answer, `retry_` connects again
 * after an error, and `change_` delays news until the mode has settled.
 */
#include "tools/beam/TemporaryMode.h"

#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

constexpr Duration reconnectDelay = 1s, settlingTime = 3s;

Error refusal(std::string text) { return posixError(posix::notPermitted, std::move(text)); }

}  // namespace

TemporaryMode::TemporaryMode(std::string_view mode, std::function<void(Error)> done,
                             std::function<void(std::string)> changed)
    : wanted_(mode),
      done_(std::move(done)),
      changed_(std::move(changed)),
      limit_(SFMainQueue(), [this] { answer(whyItWillNotBe()); }),
      retry_(SFMainQueue(), [this] { connect(); }),
      change_(SFMainQueue(), [this] { sayWhoSees(); }) {
    limit_.arm(daemonLimit);
    connect();
}

void TemporaryMode::connect() {
    controller_ =
        std::make_unique<SFOperation>(kSFOperationKindController, std::bind_front(&TemporaryMode::heard, this));
    controller_->resume();
    controller_->setProperty(wanted_, kSFOperationHeldDiscoverableModeKey);
}

void TemporaryMode::heard(SFOperationEvent event, const Dictionary& results) {
    if (event == kSFOperationEventErrorOccurred) {
        // Connecting goes on even after the failure was answered. inEffect_ keeps the last mode,
        // so a short outage alone is not news.
        retry_.arm(reconnectDelay);
        return answer(posixError(posix::notConnected, "conveyd cannot be reached"));
    }
    const auto* mode = results.find<std::string>(kSFOperationDiscoverableModeKey);
    if (!mode) return;
    const std::string before = std::exchange(inEffect_, *mode);
    if (!done_) {
        if (before != *mode) change_.arm(settlingTime);
        return;
    }
    // The first report shows that the daemon answers, so from here the wait is the shorter one for
    // the mode to settle.
    if (before.empty()) limit_.arm(settlingTime);
    // Compared before the refusal below, so a wanted "disabled" mode counts as reached.
    if (*mode == wanted_) return answer({});
    if (*mode == kSFOperationDiscoverableModeDisabled) answer(refusal("beaming is not allowed on this device"));
}

Error TemporaryMode::whyItWillNotBe() const {
    if (inEffect_.empty()) return posixError(posix::timedOut, "conveyd does not answer");
    if (inEffect_ == kSFOperationDiscoverableModeContactsOnly)
        return refusal("this device stays shown to contacts only; is \"beam receive --from-contacts\" running?");
    // Other modes may pass, so the wait ends without an error although the wanted mode is not in
    // effect.
    return {};
}

std::string TemporaryMode::whoSees() const {
    if (isInEffect()) return "This device can be seen again.";
    if (inEffect_ == kSFOperationDiscoverableModeContactsOnly) return "Only your contacts can see this device now.";
    return "Nobody can see this device now: its radios, its hotspot, its management or its account forbid it. " +
           cli::toType("device account show") + " tells about the account.";
}

void TemporaryMode::sayWhoSees() {
    // A mode that changed and came back before the timer ended equals told_, and nothing is said.
    if (std::exchange(told_, inEffect_) != inEffect_) changed_(whoSees());
}

void TemporaryMode::answer(const Error& error) {
    limit_.cancel();
    // Emptied before the call, so `done` is called at most once and later reports count as
    // changes.
    const auto done = std::exchange(done_, nullptr);
    if (!done) return;
    told_ = inEffect_;
    done(error);
}
