#pragma once

#include <memory>

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "Daemon/auto-unlock-keys/VKXSession.h"

class LongTermKeys;

enum class SDAutoUnlockVKXSessionType : std::int64_t { pairing = 1, auth = 2, authorization = 3 };

// Auto-unlock's session with one device, and the access-control context that a lock's authorization is for.
class SDAutoUnlockVKXSession final : public VKXSession {
public:
    struct Parameters {
        Bytes localLTK, remoteLTK;
        SDAutoUnlockVKXSessionType sessionType{};
        bool originator = false;  // the key's side
        std::string deviceID;
        SecureBytes escrowSecret;  // empty: none is used
        bool usingEscrow = false;
        std::optional<Bytes> externalVCMContext;  // of a lock's authorization; without one it makes a new context
    };

    explicit SDAutoUnlockVKXSession(Parameters parameters);

    const Parameters& parameters() const { return parameters_; }
    std::optional<Bytes> generateVCMContextData() const;  // once the context holds the credential

    void fixRemoteLTK(LongTermKeys& ltks);  // has it signed anew

private:
    VKXSession setupSession();
    VKXSession setupAuthorizationSession();

    Parameters parameters_;
    VCMContextRef vcmContext_;
};

// A key's sessions for one lock, opened and stepped ahead of the attempt.
class SDAutoUnlockVKXCache {
public:
    SDAutoUnlockVKXCache() { keyDataCache_.version = 1; }

    // These note the handle of their session, so set that first.
    void setEscrowFirstStepData(Bytes data);
    void setTokenFirstStepData(Bytes data);

    const std::optional<Bytes>& escrowFirstStepData() const { return escrowFirstStepData_; }
    const std::optional<Bytes>& tokenFirstStepData() const { return tokenFirstStepData_; }
    const SDAutoUnlockKeyDataCache& keyDataCache() const { return keyDataCache_; }

    void resetSessions();

    std::shared_ptr<SDAutoUnlockVKXSession> escrowVKXSession, tokenVKXSession;

private:
    std::optional<Bytes> escrowFirstStepData_, tokenFirstStepData_;
    SDAutoUnlockKeyDataCache keyDataCache_;
};
