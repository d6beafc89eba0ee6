#include "Daemon/auto-unlock-keys/SDVKX.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "VCMLib/VCMLib.h"
#include "keystore-client/KeyBags.h"
#include "keystore-client/RemoteSessions.h"
#include "vuvidir/Logs.h"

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

std::optional<Bytes> SDVKXGenerateLocalLTK(int ltkClass) {
    SecureBytes key;
    const vkx::Status status = vkx_create_signing_key(vkx::deviceKeyBag, keyStoreClassOf(ltkClass), &key);
    if (status || key.empty()) {
        auto_unlock_log.error("Local key generation failed (error %d, output length = %d)", status, key.size());
        return std::nullopt;
    }
    auto_unlock_log.notice("Generated local key");
    return publicBytes(key);
}

bool SDVKXLocalLTKIsValid(ByteView localLTK, int ltkClass, bool hasK440) {
    const std::int32_t keyClass = keyStoreClassOf(ltkClass);
    auto_unlock_log.notice("Validating local LTK (vkx keyclass: %ld, keystrip: %{public}@, local LTK: %{private}@)",
                           keyClass, flagText(hasK440), toHex(localLTK));
    const vkx::Status status = vkx_validate_local_key(vkx::deviceKeyBag, keyClass, localLTK);
    auto_unlock_log.notice("Validated local LTK (status: %d)", status);
    if (status == vkx::status::keyUnknown || status == vkx::status::keyDamaged) return false;
    if (status == vkx::status::failed && hasK440) return false;
    if (status) auto_unlock_log.notice("Validating local LTK returned unexpected status (status: %d)", status);
    return true;
}

std::optional<Bytes> SDVKXSignRemoteLTK(ByteView remoteLTK, int remoteClass, ByteView localLTK, int localClass) {
    const std::int32_t signer = keyStoreClassOf(localClass), signee = keyStoreClassOf(remoteClass);
    auto_unlock_log.notice(
        "Signing (handle = %d, local class %d, local exists %{public}@, local data %{private}@, remote class %d, "
        "remote exists %{public}@, remote data %{private}@)",
        vkx::deviceKeyBag, signer, flagText(!localLTK.empty()), toHex(localLTK), signee, flagText(!remoteLTK.empty()),
        toHex(remoteLTK));
    SecureBytes signedKey;
    const vkx::Status status = vkx_sign_signing_key(vkx::deviceKeyBag, signer, localLTK, signee, remoteLTK, &signedKey);
    if (status || signedKey.empty()) {
        auto_unlock_log.error("Failed to sign remote key (error = %d, output length = %d)", status, signedKey.size());
        return std::nullopt;
    }
    auto_unlock_log.notice("Signed remote key");
    return publicBytes(signedKey);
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

vkx::SessionHandle SDVKXCreateSession(SDVKXKeys keys, std::uint32_t mode, ByteView secret, SDVKXProbe probe,
                                      vkx::Status* statusOut) {
    if (probe == SDVKXProbe::no) auto_unlock_log.notice("SDVKXCreateSession flags: %d", mode);
    vkx::SessionHandle session = kSDVKXNoSession;
    const auto open = [&] {
        return vkx_remote_session(vkx::deviceKeyBag, mode, keys.localLTK, keys.remoteLTK, secret, &session);
    };
    vkx::Status status = open();
    if (status == vkx::status::noMemory) {
        auto_unlock_log.notice("Received no memory error when creating session, clearing and retrying");
        SDVKXResetAllSessions();
        status = open();
    }
    auto_unlock_log.notice("Auth session -- create (session id: %d)", session);
    if (statusOut) *statusOut = status;
    if (!status) return session;

    if (probe == SDVKXProbe::yes) {
        if (status != vkx::status::recordUnavailable && status != vkx::status::notReady) return kSDVKXNoSession;
        auto_unlock_log.notice("Record exists, but not available");
        return 0;
    }
    if (status == vkx::status::notFound)
        auto_unlock_log.notice("Escrow record not found status = %d", status);
    else
        auto_unlock_log.error(
            "VKX session failure: (status = %d, flags = %d,\n local exists %{public}@, localKey = %{private}@,\n "
            "remote exists %{public}@, remoteKey = %{private}@)",
            status, mode, flagText(!keys.localLTK.empty()), toHex(keys.localLTK), flagText(!keys.remoteLTK.empty()),
            toHex(keys.remoteLTK));
    return kSDVKXNoSession;
}

vkx::SessionHandle SDVKXPairingSession(SDVKXKeys keys, bool originator, vkx::Status* status) {
    const std::uint32_t mode = vkx::session::createEscrow | (originator ? vkx::session::originator : 0);
    return SDVKXCreateSession(keys, mode, {}, SDVKXProbe::no, status);
}

vkx::SessionHandle SDVKXCreateAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options, SDVKXProbe probe,
                                          vkx::Status* status) {
    const bool withSecret = options.usingEscrow || !options.secret.empty();
    std::uint32_t mode = withSecret ? vkx::session::unlockWithSecret : vkx::session::unlockWithToken;
    if (options.authorization) mode = vkx::session::authorization;
    if (options.originator) mode |= vkx::session::originator;
    return SDVKXCreateSession(keys, mode, options.secret, probe, status);
}

vkx::SessionHandle SDVKXAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options, vkx::Status* status) {
    return SDVKXCreateAuthSession(keys, options, SDVKXProbe::no, status);
}

vkx::SessionHandle SDVKXAuthorizationRecordSession(SDVKXKeys keys, ByteView externalForm, vkx::Status* status) {
    return SDVKXCreateSession(keys, vkx::session::authorization, externalForm, SDVKXProbe::no, status);
}

std::optional<Bytes> SDVKXStepSession(vkx::SessionHandle session, ByteView input) {
    SecureBytes output;
    const vkx::Status status = vkx_remote_session_step(session, input, &output);
    auto_unlock_log.notice("Step status: %d", status);
    if (!status) return publicBytes(output);
    auto_unlock_log.error("Step failed");
    return std::nullopt;
}

std::optional<SecureBytes> SDVKXGenerateEscrowSecret(vkx::SessionHandle session) {
    SecureBytes secret;
    if (!vkx_remote_peer_confirm(session, &secret) && !secret.empty()) return secret;
    auto_unlock_log.error("Escrow generation failed (length = %d)", secret.size());
    return std::nullopt;
}

std::int64_t SDVKXFinalizeEscrowPairing(vkx::SessionHandle session, ByteView passcode) {
    if (passcode.empty()) {
        auto_unlock_log.notice("Missing passcode (exists: %{public}@)", flagText(passcode.data() != nullptr));
        return SDAutoUnlockKeyError::passcodeMissing;
    }
    const vkx::Status status = vkx_remote_peer_setup(session, passcode, nullptr);
    if (!status) return 0;
    if (status == vkx::status::notAuthenticated) {
        auto_unlock_log.error("Remote peer setup, incorrect user password");
        return SDAutoUnlockKeyError::passcodeRejected;
    }
    auto_unlock_log.error("Remote peer setup, could not validate escrow %d", status);
    return SDAutoUnlockKeyError::escrowRecordFailed;
}

bool SDVKXConfirmSession(vkx::SessionHandle session) { return !vkx_remote_peer_confirm(session, nullptr); }

std::optional<SecureBytes> SDVKXGenerateSharedToken(vkx::SessionHandle session) {
    SecureBytes token;
    if (vkx_remote_session_token(session, &token)) auto_unlock_log.error("Failed to create token");
    if (token.empty()) return std::nullopt;
    return token;
}

bool SDVKXResetSession(vkx::SessionHandle session) {
    auto_unlock_log.notice("Auth session -- reset (session id: %d)", session);
    return vkx_reset_session(session) != vkx::status::failed;
}

void SDVKXResetAllSessions() {
    auto_unlock_log.fault("Resetting all VKX sessions -- we shouldn't ever need to do this");
    if (vkx_remote_session_reset_all()) auto_unlock_log.notice("Failed to reset all sessions");
}

bool SDVKXDisablePairing(SDVKXKeys keys) {
    auto_unlock_log.notice("Disabling VKX escrow record");
    const vkx::Status status =
        vkx_remote_session(vkx::deviceKeyBag, vkx::session::resetEscrow, keys.localLTK, keys.remoteLTK, {}, nullptr);
    if (!status || status == vkx::status::notFound) return true;
    auto_unlock_log.error("Failed to disable record");
    return false;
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
