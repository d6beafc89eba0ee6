#include "Daemon/auto-unlock-keys/VKXSession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "keystore-client/RemoteSessions.h"
#include "platform/queues/Program.h"

VKXSession::VKXSession(SDVKXKeys keys, std::uint32_t mode, ByteView secret, const Log& log) : log_(&log) {
    const auto open = [&] {
        return vkx_remote_session(vkx::deviceKeyBag, mode, keys.localLTK, keys.remoteLTK, secret, &vkxSessionID_);
    };
    status_ = open();
    if (status_ == vkx::status::noMemory) {
        log.notice("Received no memory error when creating session, clearing and retrying");
        SDVKXResetAllSessions();
        status_ = open();
    }
    log.notice("Auth session -- create (session id: %d)", vkxSessionID_);
}

VKXSession::VKXSession(VKXSession&& other) noexcept
    : log_(other.log_), vkxSessionID_(std::exchange(other.vkxSessionID_, kSDVKXNoSession)), status_(other.status_) {}

VKXSession& VKXSession::operator=(VKXSession other) noexcept {
    std::swap(log_, other.log_);
    std::swap(vkxSessionID_, other.vkxSessionID_);
    std::swap(status_, other.status_);
    return *this;
}

bool VKXSession::recordExists() const {
    return sessionIsValid() || status_ == vkx::status::recordUnavailable || status_ == vkx::status::notReady;
}

std::optional<Bytes> VKXSession::stepSessionWithData(ByteView data) {
    if (!sessionIsValid()) return std::nullopt;
    const Result<Bytes> output = SDVKXStepSession(vkxSessionID_, data, *log_);
    status_ = static_cast<vkx::Status>(output.error().code);
    return output ? std::optional(*output) : std::nullopt;
}

std::optional<SecureBytes> VKXSession::generateEscrowSecret() const {
    return sessionIsValid() ? SDVKXGenerateEscrowSecret(vkxSessionID_, *log_) : std::nullopt;
}

std::optional<SecureBytes> VKXSession::generateSessionToken() const {
    return sessionIsValid() ? SDVKXGenerateSharedToken(vkxSessionID_, *log_) : std::nullopt;
}

std::int64_t VKXSession::finalizeEscrowPairing(ByteView passcode) const {
    if (!sessionIsValid()) return SDAutoUnlockKeyError::escrowRecordFailed;
    return SDVKXFinalizeEscrowPairing(vkxSessionID_, passcode, *log_);
}

bool VKXSession::confirmSession() const { return sessionIsValid() && SDVKXConfirmSession(vkxSessionID_); }

// The key store's sessions end with the program, and by then it may be gone.
bool VKXSession::resetSession() {
    const vkx::SessionHandle session = std::exchange(vkxSessionID_, kSDVKXNoSession);
    const Program* program = session < 0 ? nullptr : Program::currentOrNull();
    return program && !program->ended() && SDVKXResetSession(session, *log_);
}

VKXSession SDVKXCreateSession(SDVKXKeys keys, std::uint32_t mode, ByteView secret, SDVKXProbe probe) {
    if (probe == SDVKXProbe::no) auto_unlock_log.notice("SDVKXCreateSession flags: %d", mode);
    VKXSession session(keys, mode, secret, auto_unlock_log);
    const vkx::Status status = session.status();
    if (!status) return session;

    if (probe == SDVKXProbe::yes) {
        if (session.recordExists()) auto_unlock_log.notice("Record exists, but not available");
    } else if (status == vkx::status::notFound) {
        auto_unlock_log.notice("Escrow record not found status = %d", status);
    } else {
        auto_unlock_log.error(
            "VKX session failure: (status = %d, flags = %d,\n local exists %{public}@, localKey = %{private}@,\n "
            "remote exists %{public}@, remoteKey = %{private}@)",
            status, mode, flagText(!keys.localLTK.empty()), toHex(keys.localLTK), flagText(!keys.remoteLTK.empty()),
            toHex(keys.remoteLTK));
    }
    return session;
}

VKXSession SDVKXPairingSession(SDVKXKeys keys, bool originator) {
    const std::uint32_t mode = vkx::session::createEscrow | (originator ? vkx::session::originator : 0);
    return SDVKXCreateSession(keys, mode, {}, SDVKXProbe::no);
}

VKXSession SDVKXCreateAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options, SDVKXProbe probe) {
    const bool withSecret = options.usingEscrow || !options.secret.empty();
    std::uint32_t mode = withSecret ? vkx::session::unlockWithSecret : vkx::session::unlockWithToken;
    if (options.authorization) mode = vkx::session::authorization;
    if (options.originator) mode |= vkx::session::originator;
    return SDVKXCreateSession(keys, mode, options.secret, probe);
}

VKXSession SDVKXAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options) {
    return SDVKXCreateAuthSession(keys, options, SDVKXProbe::no);
}

VKXSession SDVKXAuthorizationRecordSession(SDVKXKeys keys, ByteView externalForm) {
    return SDVKXCreateSession(keys, vkx::session::authorization, externalForm, SDVKXProbe::no);
}
