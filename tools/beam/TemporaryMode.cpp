#include "tools/beam/TemporaryMode.h"

namespace {

constexpr Duration daemonLimit = 60s, changeLimit = 10s, reconnectDelay = 1s;

Error refusal(std::string text) { return posixError(posix::notPermitted, std::move(text)); }

}  // namespace

TemporaryMode::TemporaryMode(std::string_view mode, std::function<void(Error)> done)
    : wanted_(mode),
      done_(std::move(done)),
      limit_(SFMainQueue(), [this] { answer(whyNotInEffect()); }),
      retry_(SFMainQueue(), [this] { connect(); }) {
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
        retry_.arm(reconnectDelay);
        return answer(posixError(posix::notConnected, "conveyd cannot be reached"));
    }
    const auto* mode = results.find<std::string>(kSFOperationDiscoverableModeKey);
    if (!mode || !done_) return;
    if (std::exchange(inEffect_, *mode).empty()) limit_.arm(changeLimit);
    if (*mode == wanted_) return answer({});
    if (*mode == kSFOperationDiscoverableModeDisabled) answer(refusal("beaming is not allowed on this device"));
}

Error TemporaryMode::whyNotInEffect() const {
    if (inEffect_.empty()) return posixError(posix::timedOut, "conveyd does not answer");
    if (wanted_ == kSFOperationDiscoverableModeContactsOnly)
        return refusal("this device cannot be shown to contacts only; `device account show` may tell why");
    if (inEffect_ == kSFOperationDiscoverableModeContactsOnly)
        return refusal("this device stays shown to contacts only; is \"beam receive --from-contacts\" running?");
    return refusal("this device cannot be shown to others; its radios, its hotspot or its management forbid it");
}

void TemporaryMode::answer(const Error& error) {
    limit_.cancel();
    if (const auto done = std::exchange(done_, nullptr)) done(error);
}
