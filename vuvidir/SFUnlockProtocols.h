#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/kondu/Interface.h"
#include "vuvidir/SFAutoUnlockDevice.h"

// What travels between a client and the unlock manager that the companion endpoint hands it.

inline constexpr std::string_view kSFUnlockManagerEntitlement = "com.velmar.private.sharing.unlock-manager";

// Distributed notifications.
inline constexpr std::string_view SFPairedUnlockStateChangedNotification = "SFPairedUnlockStateChangedNotification";
inline constexpr std::string_view SFAutoUnlockStateChangedNotification = "SFAutoUnlockStateChangedNotification";
inline constexpr std::string_view SFAutoUnlockManagerDevicesChangedNotification =
    "SFAutoUnlockManagerDevicesChangedNotification";

// The codes of SFUnlockErrorDomian. They also travel between phone and watch.
enum SFUnlockError : std::uint32_t {
    kSFUnlockErrorGeneric = 101,
    kSFUnlockErrorLocked = 102,  // the answering device
    kSFUnlockErrorBadMessage = 103,
    kSFUnlockErrorBadDevice = 104,
    kSFUnlockErrorSendFailed = 106,
    kSFUnlockErrorNoResponse = 107,
    kSFUnlockErrorNoPasscode = 108,
    kSFUnlockErrorDisabled = 109,
    kSFUnlockErrorNotPermitted = 111,
    kSFUnlockErrorInvalidParameters = 112,
    kSFUnlockErrorNoState = 113,
    kSFUnlockErrorNoKeys = 187,
    kSFUnlockErrorBadKeys = 188,
};
Error SFUnlockErrorWithCode(std::int64_t code, std::string text = {});

// The text of the generic error by which a watch says that the passcode was not its own.
inline constexpr std::string_view kSFUnlockPasscodeRefusedText = "Could not step escrow record";

struct SFUnlockState {
    bool unlockEnabled = false;
    bool remotePasscodeEnabled = false;

    bool operator==(const SFUnlockState&) const = default;
    static void fields(auto& state, auto field) {
        field("unlockEnabled", state.unlockEnabled);
        field("remotePasscodeEnabled", state.remotePasscodeEnabled);
    }
};

enum class SFAutoUnlockState : std::int64_t { unknown = 0, notInProgress = 1, inProgress = 2, watchConnected = 3 };

// The client that enables auto-unlock or asks for an attempt.
struct SFUnlockClientProtocol {
    virtual ~SFUnlockClientProtocol() = default;

    virtual void keyDeviceLocked(SFAutoUnlockDevice device) = 0;
    virtual void enabledDevice(SFAutoUnlockDevice device) = 0;
    virtual void failedToEnableDevice(SFAutoUnlockDevice device, Error error) = 0;
    virtual void beganAttemptWithDevice(SFAutoUnlockDevice device) = 0;
    virtual void completedUnlockWithDevice(SFAutoUnlockDevice device) = 0;
    virtual void failedUnlockWithError(Error error) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFUnlockClientProtocol>();

// Every call needs kSFUnlockManagerEntitlement. Passcodes are UTF-8.
struct SFUnlockProtocol {
    using Client = std::shared_ptr<SFUnlockClientProtocol>;
    using FlagReply = kondu::Reply<bool, Error>;
    using DevicesReply = kondu::Reply<std::vector<SFAutoUnlockDevice>, Error>;
    using AutoUnlockStateReply = kondu::Reply<SFAutoUnlockState, Error>;
    using PromptInfoReply = kondu::Reply<Dictionary, Error>;
    using StateReply = kondu::Reply<std::optional<SFUnlockState>, Error>;

    virtual ~SFUnlockProtocol() = default;

    // Auto-unlock: a watch unlocks a computer.
    virtual void repairCloudPairing() = 0;
    virtual void eligibleAutoUnlockDevicesWithCompletionHandler(DevicesReply reply) = 0;
    virtual void enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode, Client clientProxy) = 0;
    virtual void cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) = 0;
    virtual void disableAutoUnlockForDevice(SFAutoUnlockDevice device, FlagReply reply) = 0;
    virtual void attemptAutoUnlockWithClientProxy(Client clientProxy) = 0;
    virtual void cancelAutoUnlock() = 0;
    virtual void autoUnlockStateWithCompletionHandler(AutoUnlockStateReply reply) = 0;
    virtual void authPromptInfoWithCompletionHandler(PromptInfoReply reply) = 0;

    // Paired unlock: a phone unlocks its watch. The device is QDNDefaultPairedDevice.
    virtual void enableUnlockWithDevice(std::string device, bool fromKey, SecureBytes passcode, FlagReply reply) = 0;
    virtual void disableUnlockWithDevice(std::string device, FlagReply reply) = 0;
    virtual void unlockEnabledWithDevice(std::string device, FlagReply reply) = 0;
    virtual void establishStashBagWithCompletionHandler(FlagReply reply) = 0;
    virtual void unlockStateForDevice(std::string device, StateReply reply) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFUnlockProtocol>();
