#pragma once

#include <optional>
#include <string>

#include "common/Commands.h"
#include "platform/crypto/SecureBytes.h"
#include "platform/keystore/KeyStoreInterface.h"
#include "platform/values/Uuid.h"

// The calls that unlocking makes to the key store and the credential manager. Each logs its own failure. They wait for
// the key store, on any queue of the daemon.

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
std::optional<Bytes> SDVKXGenerateLocalLTK(int ltkClass);
bool SDVKXLocalLTKIsValid(ByteView localLTK, int ltkClass, bool hasK440);
std::optional<Bytes> SDVKXSignRemoteLTK(ByteView remoteLTK, int remoteClass, ByteView localLTK, int localClass);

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

// Opening sessions. The remote key is one that the local key has signed. These answer a handle, or kSDVKXNoSession.
inline constexpr vkx::SessionHandle kSDVKXNoSession = -1;
struct SDVKXKeys {
    ByteView localLTK, remoteLTK;
};
struct SDVKXAuthOptions {
    bool originator = false;  // the key's side
    bool usingEscrow = false, authorization = false;
    ByteView secret;
};
enum class SDVKXProbe { no, yes };  // yes: a record that is there but cannot be used now gives the handle 0
vkx::SessionHandle SDVKXCreateSession(SDVKXKeys keys, std::uint32_t mode, ByteView secret, SDVKXProbe probe,
                                      vkx::Status* status = nullptr);
vkx::SessionHandle SDVKXPairingSession(SDVKXKeys keys, bool originator, vkx::Status* status = nullptr);
vkx::SessionHandle SDVKXCreateAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options, SDVKXProbe probe,
                                          vkx::Status* status = nullptr);
vkx::SessionHandle SDVKXAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options, vkx::Status* status = nullptr);
vkx::SessionHandle SDVKXAuthorizationRecordSession(SDVKXKeys keys, ByteView externalForm,
                                                   vkx::Status* status = nullptr);

// Working with them.
std::optional<Bytes> SDVKXStepSession(vkx::SessionHandle session, ByteView input);  // empty: nothing more to say
std::optional<SecureBytes> SDVKXGenerateEscrowSecret(vkx::SessionHandle session);
std::int64_t SDVKXFinalizeEscrowPairing(vkx::SessionHandle session, ByteView passcode);  // 0, or a code from above
bool SDVKXConfirmSession(vkx::SessionHandle session);
std::optional<SecureBytes> SDVKXGenerateSharedToken(vkx::SessionHandle session);
bool SDVKXResetSession(vkx::SessionHandle session);
void SDVKXResetAllSessions();
bool SDVKXDisablePairing(SDVKXKeys keys);  // true: there is no escrow record for that peer any more

// Access-control contexts. Null: there is none.
VCMContextRef SDVKXCreateAuthorizationRecord();
VCMContextRef SDVKXCreateAuthorizationRecordFromExternalForm(ByteView externalForm);
std::optional<Bytes> SDVKXExternalAuthorizationRecordForm(const VCMContext& context);
bool SDVKXAuthorizationRecordIsValid(const VCMContext& context);  // it holds the credential that a key grants
