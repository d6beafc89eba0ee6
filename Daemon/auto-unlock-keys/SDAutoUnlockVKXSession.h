#pragma once

#include <memory>

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "Daemon/auto-unlock-keys/SDVKX.h"

class SDAutoUnlockVKXManager;

enum class SDAutoUnlockVKXSessionType : std::int64_t { pairing = 1, auth = 2, authorization = 3 };

// One side of an exchange between two key stores. It is open from its construction, unless the key store refuses it,
// until it is reset or destroyed. Used by one owner at a time, on any queue of the daemon.
class SDAutoUnlockVKXSession {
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
    SDAutoUnlockVKXSession(const SDAutoUnlockVKXSession&) = delete;
    ~SDAutoUnlockVKXSession();

    const Parameters& parameters() const { return parameters_; }
    vkx::SessionHandle vkxSessionID() const { return vkxSessionID_; }
    bool sessionIsValid() const { return vkxSessionID_ >= 0; }

    // On an invalid session all of these fail.
    std::optional<Bytes> stepSessionWithData(ByteView data = {});  // the output, which is empty after the last step
    std::optional<SecureBytes> generateEscrowSecret();
    std::optional<SecureBytes> generateSessionToken();
    std::int64_t finalizeEscrowPairing(ByteView passcode);  // 0, or an SDAutoUnlockKeyError
    bool confirmSession();
    bool resetSession();

    std::optional<Bytes> generateVCMContextData() const;  // once the context holds the credential

    void fixRemoteLTK(SDAutoUnlockVKXManager& manager);  // has it signed anew

private:
    vkx::SessionHandle setupSession();
    vkx::SessionHandle setupAuthorizationSession();

    Parameters parameters_;
    VCMContextRef vcmContext_;
    vkx::SessionHandle vkxSessionID_ = kSDVKXNoSession;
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
