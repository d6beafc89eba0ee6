#include "Daemon/auto-unlock-keys/SDVKX.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "VCMLib/VCMLib.h"
#include "keystore-client/KeyBags.h"
#include "keystore-client/RemoteSessions.h"

namespace {

std::int32_t keyStoreClassOf(int ltkClass) { return ltkClass >= 1 && ltkClass <= 3 ? ltkClass + 8 : 0; }

Bytes publicBytes(ByteView bytes) { return {bytes.begin(), bytes.end()}; }

std::optional<std::string_view> nameAt(std::span<const std::string_view> names, int index) {
    if (index < 0 || index >= std::ssize(names)) return std::nullopt;
    return names[index];
}

}  // namespace

void SDVKXLockKeybag() {
    auto_unlock_log.notice("Locking key bag");
    if (vkx_lock_bag(vkx::userKeyBag)) auto_unlock_log.error("Failed to lock keybag");
}

std::optional<Uuid> SDVKXKeybagUUID() {
    Uuid uuid;
    const vkx::Status status = vkx_get_bag_uuid(vkx::deviceKeyBag, &uuid);
    if (!status) return uuid;
    auto_unlock_log.error("Failed to get keybag UUID (status: %d)", status);
    return std::nullopt;
}

void SDVKXDropUnwrappedEscrowRecords() {
    auto_unlock_log.notice("Dropping unwrapped escrow records");
    if (vkx_remote_peer_drop(vkx::deviceKeyBag, {})) auto_unlock_log.notice("Failed to drop unwrapped escrow records");
}

std::optional<Bytes> SDVKXGenerateLocalLTK(int ltkClass, const Log& log) {
    SecureBytes key;
    const vkx::Status status = vkx_create_signing_key(vkx::deviceKeyBag, keyStoreClassOf(ltkClass), &key);
    if (status || key.empty()) {
        log.error("Local key generation failed (error %d, output length = %d)", status, key.size());
        return std::nullopt;
    }
    log.notice("Generated local key");
    return publicBytes(key);
}

bool SDVKXLocalLTKIsValid(ByteView localLTK, int ltkClass, bool hasK440) {
    const std::int32_t keyClass = keyStoreClassOf(ltkClass);
    auto_unlock_log.notice("Validating local LTK (vkx keyclass: %ld, keystrip: %{public}@, local LTK: %{private}@)",
                           keyClass, flagText(hasK440), toHex(localLTK));
    const vkx::Status status = vkx_validate_local_key(vkx::deviceKeyBag, keyClass, localLTK);
    auto_unlock_log.notice("Validated local LTK (status: %d)", status);
    if (meansRefusedKey(status) || (status == vkx::status::failed && hasK440)) return false;
    if (status) auto_unlock_log.notice("Validating local LTK returned unexpected status (status: %d)", status);
    return true;
}

std::optional<Bytes> SDVKXSignRemoteLTK(ByteView remoteLTK, int remoteClass, ByteView localLTK, int localClass,
                                        const Log& log) {
    const std::int32_t signer = keyStoreClassOf(localClass), signee = keyStoreClassOf(remoteClass);
    log.notice(
        "Signing (handle = %d, local class %d, local exists %{public}@, local data %{private}@, remote class %d, "
        "remote exists %{public}@, remote data %{private}@)",
        vkx::deviceKeyBag, signer, flagText(!localLTK.empty()), toHex(localLTK), signee, flagText(!remoteLTK.empty()),
        toHex(remoteLTK));
    SecureBytes signedKey;
    const vkx::Status status = vkx_sign_signing_key(vkx::deviceKeyBag, signer, localLTK, signee, remoteLTK, &signedKey);
    if (status || signedKey.empty()) {
        log.error("Failed to sign remote key (error = %d, output length = %d)", status, signedKey.size());
        return std::nullopt;
    }
    log.notice("Signed remote key");
    return publicBytes(signedKey);
}

bool meansRefusedKey(vkx::Status status) {
    return status == vkx::status::keyUnknown || status == vkx::status::keyDamaged;
}

bool SDVKXDisablePairing(SDVKXKeys keys, const Log& log) {
    log.notice("Disabling VKX escrow record");
    const vkx::Status status =
        vkx_remote_session(vkx::deviceKeyBag, vkx::session::resetEscrow, keys.localLTK, keys.remoteLTK, {}, nullptr);
    if (!status || status == vkx::status::notFound) return true;
    log.error("Failed to disable record");
    return false;
}

SDVKXPeerState SDVKXGetPeerState(ByteView remoteLTK) {
    vkx_peer_state state;
    const vkx::Status status = vkx_remote_peer_get_state(vkx::deviceKeyBag, remoteLTK, &state);
    if (status && status != vkx::status::notReady) {
        auto_unlock_log.error("Failed to get peer state (status = %d)", status);
        return SDVKXPeerStateUnknown;
    }
    auto_unlock_log.debug("Status %d, Peer State: %{public}@, flags %d", status, SDVKXPeerStateDescription(state),
                          state.flags);
    return SDVKXPeerStateForState(state);
}

SDVKXPeerState SDVKXPeerStateForState(const vkx_peer_state& state) {
    if (state.wrapped_escrow_record_status) return SDVKXPeerStateNotSetUp;
    if (!state.unwrapped_escrow_record_status)
        return state.unlock_token_status ? SDVKXPeerStateOnlyEscrowAvailable : SDVKXPeerStateTokenAvailable;
    switch (state.unlock_token_status) {
        case 1: return SDVKXPeerStateNoPasscodeUnlockWithinWindow;
        case 2: return SDVKXPeerStateNoRemoteUnlockWithinWindow;
        case 3: return SDVKXPeerStateTooManyFailedPasscodeEntries;
        case 4: return SDVKXPeerStatePasscodeDisabled;
        case 5: return SDVKXPeerStateNotAvailable;
        default: return SDVKXPeerStateUnknown;
    }
}

std::string SDVKXPeerStateDescription(const vkx_peer_state& state) {
    return formatText("State: {\n\ttoken status: %@,\n\tunwrapped record status: %@\n\twrapped record status: %@\n}",
                      SDVKXTokenStatus(state.unlock_token_status),
                      SDVKXRecordStatus(state.unwrapped_escrow_record_status),
                      SDVKXRecordStatus(state.wrapped_escrow_record_status));
}

std::string_view SDVKXPeerStateToString(SDVKXPeerState state) {
    static constexpr std::string_view names[] = {
        "SDVKXPeerStateNotSetUp",
        "SDVKXPeerStateNotAvailable",
        "SDVKXPeerStateOnlyEscrowAvailable",
        "SDVKXPeerStateTokenAvailable",
        "SDVKXPeerStateNoPasscodeUnlockWithinWindow",
        "SDVKXPeerStateNoRemoteUnlockWithinWindow",
        "SDVKXPeerStateTooManyFailedPasscodeEntries",
        "SDVKXPeerStatePasscodeDisabled",
    };
    if (state == SDVKXPeerStateUnknown) return "SDVKXPeerStateUnknown";
    return nameAt(names, state).value_or("Unexpeted type");
}

std::optional<std::string_view> SDVKXTokenStatus(int status) {
    static constexpr std::string_view names[] = {
        "unlock_token_valid",
        "unlock_token_passcode_required",
        "unlock_token_record_expired",
        "unlock_token_passcode_disabled",
        "unlock_token_passcode_removed",
        "unlock_token_not_available",
    };
    return nameAt(names, status);
}

std::optional<std::string_view> SDVKXRecordStatus(int status) {
    static constexpr std::string_view names[] = {"escrow_record_valid", "escrow_record_not_found"};
    return nameAt(names, status);
}

Result<Bytes> SDVKXStepSession(vkx::SessionHandle session, ByteView input, const Log& log) {
    SecureBytes output;
    const vkx::Status status = vkx_remote_session_step(session, input, &output);
    log.notice("Step status: %d", status);
    if (!status) return publicBytes(output);
    log.error("Step failed");
    return statusError(status);
}

std::optional<SecureBytes> SDVKXGenerateEscrowSecret(vkx::SessionHandle session, const Log& log) {
    SecureBytes secret;
    if (!vkx_remote_peer_confirm(session, &secret) && !secret.empty()) return secret;
    log.error("Escrow generation failed (length = %d)", secret.size());
    return std::nullopt;
}

std::int64_t SDVKXFinalizeEscrowPairing(vkx::SessionHandle session, ByteView passcode, const Log& log) {
    if (passcode.empty()) {
        log.notice("Missing passcode (exists: %{public}@)", flagText(passcode.data() != nullptr));
        return SDAutoUnlockKeyError::passcodeMissing;
    }
    const vkx::Status status = vkx_remote_peer_setup(session, passcode, nullptr);
    if (!status) return 0;
    if (status == vkx::status::notAuthenticated) {
        log.error("Remote peer setup, incorrect user password");
        return SDAutoUnlockKeyError::passcodeRejected;
    }
    log.error("Remote peer setup, could not validate escrow %d", status);
    return SDAutoUnlockKeyError::escrowRecordFailed;
}

bool SDVKXConfirmSession(vkx::SessionHandle session) { return !vkx_remote_peer_confirm(session, nullptr); }

std::optional<SecureBytes> SDVKXGenerateSharedToken(vkx::SessionHandle session, const Log& log) {
    SecureBytes token;
    if (vkx_remote_session_token(session, &token)) log.error("Failed to create token");
    if (token.empty()) return std::nullopt;
    return token;
}

bool SDVKXResetSession(vkx::SessionHandle session, const Log& log) {
    log.notice("Auth session -- reset (session id: %d)", session);
    const vkx::Status failure = vkx_reset_session(session);
    if (failure) log.error("Failed to reset session = %d", failure);
    return failure != vkx::status::failed;
}

void SDVKXResetAllSessions() {
    auto_unlock_log.fault("Resetting all VKX sessions -- we shouldn't ever need to do this");
    if (vkx_remote_session_reset_all()) auto_unlock_log.notice("Failed to reset all sessions");
}

VCMContextRef SDVKXCreateAuthorizationRecord() {
    VCMContextRef context;
    if (const VCMStatus status = VCMContextCreate(&context))
        auto_unlock_log.error("Failed to create VCM context (status: %d)", status);
    return context;
}

VCMContextRef SDVKXCreateAuthorizationRecordFromExternalForm(ByteView externalForm) {
    VCMContextRef context = VCMContextCreateWithExternalForm(externalForm);
    if (!context) auto_unlock_log.error("Failed to create VCM context from external form");
    return context;
}

std::optional<Bytes> SDVKXExternalAuthorizationRecordForm(const VCMContext& context) {
    std::optional<Bytes> form;
    VCMContextGetExternalForm(&context, [&](ByteView bytes) {
        if (!bytes.empty()) form = publicBytes(bytes);
    });
    auto_unlock_log.error("Returning context data (exists: %{public}@)", flagText(form.has_value()));
    return form;
}

bool SDVKXAuthorizationRecordIsValid(const VCMContext& context) {
    const VCMStatus status =
        VCMContextContainsCredentialTypeEx(&context, kVCMCredentialTypeKinvaleUnlock, kVCMScopeAny);
    if (status)
        auto_unlock_log.error("VCM context does not contain credential (status: %d)", status);
    else
        auto_unlock_log.notice("VCM context contains credential");
    return !status;
}
