#include "tools/beam/TemporaryMode.h"

#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr std::string_view conveydDefaultsDomain = "com.velmar.conveyd";
constexpr Duration daemonLimit = 60s, changeLimit = 10s;

Error refusal(std::string text) { return posixError(posix::notPermitted, std::move(text)); }

Error whyNotInEffect(std::string_view mode) {
    if (mode == kSFOperationDiscoverableModeContactsOnly)
        return refusal("this device cannot be shown to contacts only; is it signed in to an account?");
    return refusal("this device cannot be shown to others; its radios, its hotspot or its management forbid it");
}

// The controller knows only the mode in effect, which is "Off" for a stored "ContactsOnly" while nobody is signed in,
// and it cannot be reached when the device stops under us. So the stored choice is put back as well.
Subscription restoreStoredModeAtExit() {
    const Defaults defaults(conveydDefaultsDomain);
    return Program::current().atExit([defaults, stored = defaults.value(kSFOperationDiscoverableModeKey)] {
        (void)defaults.set(kSFOperationDiscoverableModeKey, stored);
    });
}

}  // namespace

TemporaryMode::TemporaryMode()
    : limit_(SFMainQueue(), [this] {
          answer(old_ ? whyNotInEffect(wanted_) : posixError(posix::timedOut, "conveyd does not answer"));
      }) {}

void TemporaryMode::begin(std::string_view mode, std::function<void(Error)> done) {
    wanted_ = mode;
    done_ = std::move(done);
    limit_.arm(daemonLimit);
    connect();
}

void TemporaryMode::end(Task done) {
    done_ = [done = std::move(done)](const Error&) { done(); };
    if (!old_) return answer({});

    wanted_ = *old_;
    limit_.arm(changeLimit);
    if (!controller_) connect();
    // "ContactsOnly" is refused once the user has signed out, and the device must not stay open to everyone then.
    if (wanted_ == kSFOperationDiscoverableModeContactsOnly)
        controller_->setProperty(kSFOperationDiscoverableModeOff, kSFOperationDiscoverableModeKey);
    controller_->setProperty(wanted_, kSFOperationDiscoverableModeKey);
    controller_->resume();  // makes it report even if nothing changes
}

void TemporaryMode::connect() {
    controller_ =
        std::make_unique<SFOperation>(kSFOperationKindController, std::bind_front(&TemporaryMode::heard, this));
    controller_->resume();
}

void TemporaryMode::heard(SFOperationEvent event, const Dictionary& results) {
    if (event == kSFOperationEventErrorOccurred) {
        controller_.reset();
        return answer(posixError(posix::notConnected, "conveyd cannot be reached"));
    }
    const auto* mode = results.find<std::string>(kSFOperationDiscoverableModeKey);
    if (!mode || !done_) return;
    if (*mode == wanted_) return answer({});
    if (!old_) changeFrom(*mode);
}

void TemporaryMode::changeFrom(const std::string& mode) {
    if (mode == kSFOperationDiscoverableModeDisabled) return answer(refusal("beaming is not allowed on this device"));
    old_ = mode;
    storedModeAtExit_ = restoreStoredModeAtExit();
    limit_.arm(changeLimit);
    controller_->setProperty(wanted_, kSFOperationDiscoverableModeKey);
}

void TemporaryMode::answer(const Error& error) {
    limit_.cancel();
    if (const auto done = std::exchange(done_, nullptr)) done(error);
}
