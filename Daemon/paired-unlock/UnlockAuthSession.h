#pragma once

#include "platform/keystore/KeyStoreInterface.h"
#include "platform/values/Result.h"

// Holds one remote session of the key store, and resets it when it is destroyed or given another. For the main queue.
class UnlockAuthSession {
public:
    static constexpr vkx::SessionHandle none = -1;
    static constexpr vkx::SessionHandle unavailable = 0;  // the escrow record exists, but cannot be used now
    enum class AuthStep { no, yes };                      // yes: the last step, which has no output

    UnlockAuthSession() = default;
    UnlockAuthSession(vkx::SessionHandle handle, vkx::Status errorCode) : handle_(handle), errorCode_(errorCode) {}
    UnlockAuthSession(UnlockAuthSession&& other) noexcept;
    UnlockAuthSession& operator=(UnlockAuthSession other) noexcept;
    ~UnlockAuthSession();

    vkx::SessionHandle handle() const { return handle_; }
    vkx::Status errorCode() const { return errorCode_; }  // of its opening
    bool isUsable() const { return handle_ > unavailable; }

    // Answers what is to be sent to the peer, or an error with the key store's status.
    Result<Bytes> stepWithAuthSession(ByteView data = {}, AuthStep authStep = AuthStep::no) const;
    bool setupWithAuthSession(ByteView passcode) const;  // makes the escrow record
    SecureBytes escrowSecretWithAuthSession() const;     // empty: none
    bool confirmUnlockWithAuthSession() const;

private:
    void clearStateForSession() const;

    vkx::SessionHandle handle_ = none;
    vkx::Status errorCode_ = vkx::status::success;
};

// The key store does not take our long-term keys; no later try with them will do better.
bool meansRefusedKeys(vkx::Status status);
// The peer's step was not made with the key that we hold for it.
bool isBadSignature(const Error& error);
