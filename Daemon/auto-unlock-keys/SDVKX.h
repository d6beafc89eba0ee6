#pragma once

#include <optional>
#include <string>

#include "common/Commands.h"
#include "platform/crypto/SecureBytes.h"
#include "platform/keystore/KeyStoreInterface.h"
#include "platform/values/Result.h"
#include "platform/values/Uuid.h"
#include "vuvidir/Logs.h"

// The calls that unlocking makes to the key store and the credential manager. Each logs its own failure; what a phone
// does for its watch too goes to the caller's log. They wait for the key store, on any queue of the daemon.

// Codes of SFAutoUnlockErrorDomain that concern keys.
namespace SDAutoUnlockKeyError {
enum : std::int64_t {
    passcodeRejected = 147,
    remoteLTKMissing = 148,
    localLTKMissing = 149,
    escrowRecordFailed = 172,
    passcodeMissing = 175,
    notDecrypted = 191,
    unknownBluetoothID = 198,
};
}

// The key bag
void SDVKXLockKeybag();
std::optional<Uuid> SDVKXKeybagUUID();
void SDVKXDropUnwrappedEscrowRecords();

// Long-term keys. Their classes are 1, 2 and 3.
std::optional<Bytes> SDVKXGenerateLocalLTK(int ltkClass, const Log& log = auto_unlock_log);
bool SDVKXLocalLTKIsValid(ByteView localLTK, int ltkClass, bool hasK440);
std::optional<Bytes> SDVKXSignRemoteLTK(ByteView remoteLTK, int remoteClass, ByteView localLTK, int localClass,
                                        const Log& log = auto_unlock_log);
bool meansRefusedKey(vkx::Status status);  // the bag does not take this local key, and no later try will do better

// The remote key is one that the local key has signed.
struct SDVKXKeys {
    ByteView localLTK, remoteLTK;
};
bool SDVKXDisablePairing(SDVKXKeys keys, const Log& log = auto_unlock_log);  // true: there is no escrow record any more

// What the key store holds about a peer.
enum SDVKXPeerState : int {
    SDVKXPeerStateNotSetUp = 0,
    SDVKXPeerStateNotAvailable = 1,
    SDVKXPeerStateOnlyEscrowAvailable = 2,
    SDVKXPeerStateTokenAvailable = 3,
    SDVKXPeerStateNoPasscodeUnlockWithinWindow = 4,
    SDVKXPeerStateNoRemoteUnlockWithinWindow = 5,
    SDVKXPeerStateTooManyFailedPasscodeEntries = 6,
    SDVKXPeerStatePasscodeDisabled = 7,
    SDVKXPeerStateUnknown = 100,
};
struct vkx_peer_state;
SDVKXPeerState SDVKXGetPeerState(ByteView remoteLTK);
SDVKXPeerState SDVKXPeerStateForState(const vkx_peer_state& state);
std::string SDVKXPeerStateDescription(const vkx_peer_state& state);
std::string_view SDVKXPeerStateToString(SDVKXPeerState state);
std::optional<std::string_view> SDVKXTokenStatus(int status);
std::optional<std::string_view> SDVKXRecordStatus(int status);

// What a VKXSession does with its handle.
inline constexpr vkx::SessionHandle kSDVKXNoSession = -1;
Result<Bytes> SDVKXStepSession(vkx::SessionHandle session, ByteView input, const Log& log);
std::optional<SecureBytes> SDVKXGenerateEscrowSecret(vkx::SessionHandle session, const Log& log);
std::int64_t SDVKXFinalizeEscrowPairing(vkx::SessionHandle session, ByteView passcode, const Log& log);
bool SDVKXConfirmSession(vkx::SessionHandle session);
std::optional<SecureBytes> SDVKXGenerateSharedToken(vkx::SessionHandle session, const Log& log);
bool SDVKXResetSession(vkx::SessionHandle session, const Log& log);
void SDVKXResetAllSessions();

// Access-control contexts. Null: there is none.
VCMContextRef SDVKXCreateAuthorizationRecord();
VCMContextRef SDVKXCreateAuthorizationRecordFromExternalForm(ByteView externalForm);
std::optional<Bytes> SDVKXExternalAuthorizationRecordForm(const VCMContext& context);
bool SDVKXAuthorizationRecordIsValid(const VCMContext& context);  // it holds the credential that a key grants
