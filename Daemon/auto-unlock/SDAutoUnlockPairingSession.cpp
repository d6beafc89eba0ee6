#include "Daemon/auto-unlock/SDAutoUnlockPairingSession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXSession.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

SDAutoUnlockPairingSession::SDAutoUnlockPairingSession(const Basics& basics, std::string_view className,
                                                       std::string deviceID)
    : sessionID(basics.sessionID),
      context_(basics.context),
      sessionQueue_(
          context_->queue->program.makeQueue("com.velmar.conveyd.auto-unlock.pairing-session-queue", context_->queue)),
      deviceID_(std::move(deviceID)),
      className_(className),
      delegate_(&basics.delegate),
      responseTimer_(makeTimer([this] { handleTimerFired(); })) {}

void SDAutoUnlockPairingSession::start() {
    context_->queue->assertCurrent();
    started_ = true;
    context_->transport->addClient(weak_from_this(), sessionID.text());
    hop([this] { onqueue_start(); });
}

void SDAutoUnlockPairingSession::cancel() {
    context_->queue->assertCurrent();
    if (!std::exchange(canceled_, true)) hop([this] { onqueue_cancel(); });
}

void SDAutoUnlockPairingSession::invalidate() {
    context_->queue->assertCurrent();
    auto_unlock_log.notice("Invalidating %{public}@", className_);
    ended_ = true;
    delegate_ = nullptr;
    invalidateResponseTimer();
    context_->transport->removeClientForIdentifier(sessionID.text());
    auto_unlock_log.notice("Reset Session: %{public}@", flagText(vkxSession_ && vkxSession_->resetSession()));
}

void SDAutoUnlockPairingSession::onqueue_cancel() { fail(autoUnlockCode::cancelled, "Attempt Cancelled"); }

void SDAutoUnlockPairingSession::handleTimerFired() {
    auto_unlock_log.notice("Response timer fired");
    fail(autoUnlockCode::requestFailed, "Request failure");
}

void SDAutoUnlockPairingSession::notifyDelegateWithError(Error error) {
    if (std::exchange(ended_, true)) return;
    tellDelegate([this, error = willEnd(std::move(error))](SDAutoUnlockSessionDelegate& delegate) {
        delegate.sessionDidCompleteWithError(*this, error);
    });
}

void SDAutoUnlockPairingSession::notifyDelegateOfConnection() {
    tellDelegate([this](SDAutoUnlockSessionDelegate& delegate) { delegate.sessionDidStartConnection(*this); });
}

void SDAutoUnlockPairingSession::tellDelegate(std::function<void(SDAutoUnlockSessionDelegate&)> call) {
    context_->queue->async(context_->whileAlive([self = shared_from_this(), call = std::move(call)] {
        if (self->delegate_) call(*self->delegate_);
    }));
}

void SDAutoUnlockPairingSession::restartResponseTimer(Duration delay) {
    auto_unlock_log.notice("Restarting response timer");
    if (!ended_) responseTimer_.arm(delay);
}

void SDAutoUnlockPairingSession::invalidateResponseTimer() {
    auto_unlock_log.notice("invalidateResponseTimer");
    responseTimer_.cancel();
}

Timer SDAutoUnlockPairingSession::makeTimer(Task handler) {
    return {sessionQueue_, [this, handler = std::move(handler)] {
                if (const auto self = weak_from_this().lock(); self && !ended_) handler();
            }};
}

SDAutoUnlockOutgoingMessage SDAutoUnlockPairingSession::messageTo(std::string_view device, SDAutoUnlockMessageType type,
                                                                  std::optional<Bytes> payload,
                                                                  Duration timeout) const {
    return {.payload = std::move(payload),
            .toDevice = std::string(device),
            .type = type,
            .sessionID = sessionID,
            .timeoutSeconds = toSeconds(timeout)};
}

void SDAutoUnlockPairingSession::didReceivePayload(const Bytes& payload, std::uint16_t type,
                                                   const std::string& deviceID) {
    hop([=, this] { handlePayload(payload, type, deviceID); });
}
