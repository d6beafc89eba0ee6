#include "vuvidir/SFUnlockProtocols.h"

#include "platform/kondu/Proxy.h"
#include "vuvidir/Errors.h"

Error SFUnlockErrorWithCode(std::int64_t code, std::string text) {
    return {std::string(SFUnlockErrorDomian), code, std::move(text)};
}

template <>
struct kondu::Coder<SecureBytes> {
    static Value encode(const SecureBytes& secret) { return Bytes(secret.begin(), secret.end()); }
    static std::optional<SecureBytes> decode(Value& value, const ClassList*) {
        Bytes* const plain = value.as<Bytes>();
        if (!plain) return std::nullopt;
        SecureBytes secret = secureCopy(*plain);
        if (!plain->empty()) wipe(plain->data(), plain->size());
        return secret;
    }
};

KONDU_INTERFACE(SFUnlockClientProtocol, "SFUnlockClientProtocol", (keyDeviceLocked), (enabledDevice),
                (failedToEnableDevice), (beganAttemptWithDevice), (completedUnlockWithDevice), (failedUnlockWithError))

KONDU_INTERFACE(SFUnlockProtocol, "SFUnlockProtocol", (repairCloudPairing),
                (eligibleAutoUnlockDevicesWithCompletionHandler), (enableAutoUnlockWithDevice),
                (cancelEnablingAutoUnlockForDevice), (disableAutoUnlockForDevice), (attemptAutoUnlockWithClientProxy),
                (cancelAutoUnlock), (autoUnlockStateWithCompletionHandler), (authPromptInfoWithCompletionHandler),
                (enableUnlockWithDevice), (disableUnlockWithDevice), (unlockEnabledWithDevice),
                (establishStashBagWithCompletionHandler), (unlockStateForDevice))
