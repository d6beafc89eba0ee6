#include "Daemon/paired-unlock/UnlockAuthSession.h"

#include "keystore-client/RemoteSessions.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

UnlockAuthSession::UnlockAuthSession(UnlockAuthSession&& other) noexcept
    : handle_(std::exchange(other.handle_, none)), errorCode_(other.errorCode_) {}

UnlockAuthSession& UnlockAuthSession::operator=(UnlockAuthSession other) noexcept {
    std::swap(handle_, other.handle_);
    errorCode_ = other.errorCode_;
    return *this;
}

// The sessions of a program end with it.
UnlockAuthSession::~UnlockAuthSession() {
    if (isUsable() && !Program::current().ended()) clearStateForSession();
}

void UnlockAuthSession::clearStateForSession() const {
    paired_unlock_log.notice("Auth session -- reset (session id: %d)", handle_);
    if (const vkx::Status failure = vkx_reset_session(handle_))
        paired_unlock_log.error("Failed to reset session = %d", failure);
}

Result<Bytes> UnlockAuthSession::stepWithAuthSession(ByteView data, AuthStep authStep) const {
    if (!isUsable()) {
        paired_unlock_log.error("No auth session for step");
        return statusError(vkx::status::notOpen);
    }
    SecureBytes output;
    const vkx::Status status = vkx_remote_session_step(handle_, data, &output);
    if (status != vkx::status::success || (output.empty() && authStep == AuthStep::no)) {
        paired_unlock_log.error("Step failed with output length = %d, error = %d", output.size(), status);
        return statusError(status ? status : vkx::status::failed);
    }
    return Bytes(output.begin(), output.end());
}

bool UnlockAuthSession::setupWithAuthSession(ByteView passcode) const {
    const vkx::Status status =
        passcode.empty() ? vkx::status::notAuthenticated : vkx_remote_peer_setup(handle_, passcode, nullptr);
    paired_unlock_log.notice("setupWithAuthSession status = %d", status);
    if (status != vkx::status::success) paired_unlock_log.error("Remote peer setup, could not validate escrow");
    return status == vkx::status::success;
}

SecureBytes UnlockAuthSession::escrowSecretWithAuthSession() const {
    SecureBytes secret;
    if (vkx_remote_peer_confirm(handle_, &secret) == vkx::status::success && !secret.empty()) return secret;
    paired_unlock_log.error("Failed to create escrow secret ouput length = %d", secret.size());
    return {};
}

bool UnlockAuthSession::confirmUnlockWithAuthSession() const {
    return vkx_remote_peer_confirm(handle_, nullptr) == vkx::status::success;
}

bool meansRefusedKeys(vkx::Status status) {
    return status == vkx::status::keyUnknown || status == vkx::status::keyDamaged;
}

bool isBadSignature(const Error& error) { return error.is(osStatusDomain, vkx::status::badSignature); }
