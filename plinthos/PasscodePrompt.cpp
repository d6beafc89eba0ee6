#include "plinthos/PasscodePrompt.h"

#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/Vaultine.h"
#include "platform/plinthos/Names.h"
#include "plinthos/DataSize.h"
#include "plinthos/OwnPages.h"
#include "plinthos/SecureText.h"

namespace {
constexpr std::size_t passcodeRequestsMax = 64, passcodeSizeMax = 256;
}

Subscription PasscodePrompt::request(std::function<void(Error)> done, std::string_view purpose) {
    if (requests_.size() >= passcodeRequestsMax) {
        done(tooMuch("too many programs ask for the passcode"));
        return {};
    }
    if (const DeviceLock lock; !lock.hasPasscode().valueOr(true)) {
        done(lock.unlock({}).error());
        return {};
    }

    if (!purpose.empty()) close();  // what others have asked for goes on waiting
    if (!layer_) {
        inLayout_ = layout_.hold("passcode");
        layer_.emplace(compositor_, screen::LayerKind::passcode, "", plinthos::identifier,
                       [this](const screen::Action& action, Done handled) {
                           handle(action);
                           handled({});
                       });
        layer_->showPage(ownPages::passcode(purpose));
        layer_->setSeen(true);
    }
    requests_[++lastRequest_] = std::move(done);
    return Subscription(lifetime_.guard([this, number = lastRequest_] {
        if (requests_.erase(number) && requests_.empty()) close();
    }));
}

void PasscodePrompt::cancel() { finish(posixError(posix::cancelled, "the passcode was not given")); }

void PasscodePrompt::deviceWasUnlocked() { finish({}); }

void PasscodePrompt::handle(const screen::Action& action) {
    using enum screen::Action::Kind;
    switch (action.kind) {
        case tap: return action.element == ownPages::firstButton ? this->submit() : cancel();
        case submit: return this->submit();
        case type:
            if (typed_.size() + action.text.size() <= passcodeSizeMax)
                typed_.insert(typed_.end(), action.text.begin(), action.text.end());
            break;
        case backspace:
            while (!typed_.empty() && (typed_.back() & 0xc0) == 0x80) typed_.pop_back();
            if (!typed_.empty()) typed_.pop_back();
            break;
        default: return;
    }
    layer_->change(ownPages::field, screen::keys::text, dotsFor(asText(typed_)));
}

void PasscodePrompt::submit() {
    const int status = VTNUnlockDevice(std::exchange(typed_, {}));
    if (status == kVTNSuccess) return finish({});
    if (status != kVTNWrongPasscode) return finish(posixError(posix::inputOutput, "the key bag cannot be unlocked"));
    layer_->change(ownPages::field, screen::keys::text, "");
    layer_->change(ownPages::hint, screen::keys::text, "Wrong passcode. Try again.");
    layer_->change(ownPages::hint, screen::keys::hidden, false);
    layer_->change(ownPages::field, screen::keys::shakes, ++wrongTries_);
}

void PasscodePrompt::finish(const Error& error) {
    const auto requests = std::exchange(requests_, {});
    close();
    for (const auto& [number, done] : requests) done(error);
}

void PasscodePrompt::close() {
    typed_ = SecureBytes();
    wrongTries_ = 0;
    layer_.reset();
    inLayout_.cancel();
}
