#pragma once

#include "platform/keystore/Drivex.h"
#include "platform/log/Log.h"

inline constexpr Log keystore_log{"keystore"};

// What the key store and its clients agree on.
namespace vkx {

inline constexpr std::string_view serviceName = "VelmarKeyStore";
inline constexpr std::string_view testServiceName = "VelmarKeyStoreTest";

using drivex::Status;
namespace status {
using namespace drivex::status;
inline constexpr Status badSignature = Status(0xe007c006);
inline constexpr Status recordUnavailable = Status(0xe007c008);  // an escrow record exists, but cannot be used now
inline constexpr Status replyUnusable = Status(0xe007c00a);
inline constexpr Status keyUnknown = Status(0xe007c013);  // no key of this bag, or not countersigned by it
inline constexpr Status keyDamaged = Status(0xe007c018);
}  // namespace status

using KeyBagHandle = std::int32_t;
inline constexpr KeyBagHandle deviceKeyBag = 0, userKeyBag = -3;  // one and the same bag on a device with one user

// Bits of a bag's lock-state word.
inline constexpr std::uint32_t lockStateLocked = 1, lockStateNoPasscode = 2, lockStateBeenUnlocked = 4;

using SessionHandle = std::int32_t;
inline constexpr std::size_t sessionMessageSizeMax = 256;  // also of a signing key

// The flags of a remote session are its kind and, on the side that starts the exchange, `originator`.
namespace session {
enum Kind : std::uint32_t {
    unlockWithToken = 2,
    resetEscrow = 3,
    createEscrow = 4,
    unlockWithSecret = 5,
    stash = 6,
    authorization = 7,
};
inline constexpr std::uint32_t originator = 0x80;
}  // namespace session

enum class Selector : std::uint32_t {
    checkAlive = 0,
    createBag = 2,
    saveBag = 3,
    unloadBag = 4,
    setSystem = 5,
    loadBag = 6,
    getLockState = 7,
    lockDevice = 8,
    unlockDevice = 9,
    wrapKey = 10,
    unwrapKey = 11,
    unlockBag = 12,
    lockBag = 13,
    getSystem = 14,
    changeSecret = 15,
    internalState = 16,
    getDeviceState = 17,
    recoverWithEscrowBag = 18,
    obliterateClassD = 19,
    drainBackupKeys = 20,
    setBackupBag = 21,
    clearBackupBag = 22,
    getBagUuid = 23,
    rewrapKeyForBackup = 24,
    assertHold = 26,
    assertDrop = 27,
    setConfiguration = 30,
    getConfiguration = 31,
    lockDeviceFlagged = 32,
    stashCreate = 33,
    stashLoad = 34,
    getExtendedDeviceState = 35,
    stashCommit = 36,
    stashDestroy = 37,
    authTokenCreate = 38,
    generation = 40,
    verifyPassword = 42,
    remoteSession = 44,
    remoteSessionStep = 45,
    remotePeerSetup = 46,
    remotePeerRegister = 47,
    remotePeerConfirm = 48,
    createSigningKey = 49,
    signSigningKey = 50,
    stashEnable = 51,
    remoteSessionReset = 52,
    stashPersist = 53,
    stashEscrow = 54,
    unloadSessionBags = 55,
    remoteSessionToken = 56,
    remotePeerGetState = 57,
    remotePeerDrop = 58,
    smartcardRegister = 59,
    smartcardUnregister = 60,
    smartcardRequestUnlock = 61,
    smartcardUnlock = 62,
    migrateSKey = 63,
    remoteSessionResetAll = 64,
    setKeyBagForVolume = 65,
    invalidateSyncBags = 66,
    unlockWithSyncBag = 67,
    copyVolumeCookie = 68,
    seSetSecret = 69,
    seRecover = 70,
    seFail = 71,
    seGetResetToken = 72,
    seSetHealthy = 73,
    qmNewVek = 74,
    qmUnwrapVek = 75,
    qmNewKek = 76,
    qmRewrapKek = 77,
    qmGetSize = 78,
    qmImport = 79,
    makePublicBackupBag = 82,
    dropAuxiliaryAuth = 83,
    qmSetProtection = 84,
    qmGetBlobState = 85,
    moduleOptions = 86,
    invalidateBag = 87,
    seSetNonce = 88,
    seGetResetPubkey = 89,
    seGetResetSig = 90,
    seDeleteResetToken = 91,
    lowerIterationCount = 92,
    getInternalInfo = 93,
    seSupportInRm = 94,
    seStageStash = 95,
    assertPromote = 96,
    assertConsume = 97,
};

// Keys of the dictionary that tells a peer's state.
inline constexpr std::string_view peerUnlockTokenKey = "puts", peerUnwrappedRecordKey = "puers",
                                  peerWrappedRecordKey = "pwers", peerFlagsKey = "ps";

// The zero bytes behind an item of a packed input.
constexpr std::size_t packedPadding(std::size_t length) { return (wordSize - length % wordSize) % wordSize; }

}  // namespace vkx
