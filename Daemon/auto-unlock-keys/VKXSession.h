#pragma once

#include "Daemon/auto-unlock-keys/SDVKX.h"

// One side of an exchange between two key stores. It is open from its construction, unless the key store refuses it,
// until it is reset or goes. On one that is not open all calls fail, without asking the key store. Used by one owner at
// a time, on any queue of the daemon.
class VKXSession {
public:
    VKXSession() = default;  // not open
    // The mode is a kind of vkx::session, and on the key's side also `originator`.
    VKXSession(SDVKXKeys keys, std::uint32_t mode, ByteView secret, const Log& log);
    VKXSession(VKXSession&& other) noexcept;
    VKXSession& operator=(VKXSession other) noexcept;
    ~VKXSession() { resetSession(); }

    vkx::SessionHandle vkxSessionID() const { return vkxSessionID_; }
    bool sessionIsValid() const { return vkxSessionID_ >= 0; }
    vkx::Status status() const { return status_; }  // of the opening, and then of the last step
    bool recordExists() const;                      // that it works with; also when that cannot be used now

    std::optional<Bytes> stepSessionWithData(ByteView data = {});  // the output, which is empty after the last step
    std::optional<SecureBytes> generateEscrowSecret() const;
    std::optional<SecureBytes> generateSessionToken() const;
    std::int64_t finalizeEscrowPairing(ByteView passcode) const;  // 0, or an SDAutoUnlockKeyError
    bool confirmSession() const;
    bool resetSession();

private:
    const Log* log_ = &auto_unlock_log;
    vkx::SessionHandle vkxSessionID_ = kSDVKXNoSession;
    vkx::Status status_ = vkx::status::success;
};

// Those of auto-unlock.
struct SDVKXAuthOptions {
    bool originator = false;  // the key's side
    bool usingEscrow = false, authorization = false;
    ByteView secret;
};
enum class SDVKXProbe { no, yes };  // yes: it is opened to ask for the record, so a refusal is an answer
VKXSession SDVKXCreateSession(SDVKXKeys keys, std::uint32_t mode, ByteView secret, SDVKXProbe probe);
VKXSession SDVKXPairingSession(SDVKXKeys keys, bool originator);
VKXSession SDVKXCreateAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options, SDVKXProbe probe);
VKXSession SDVKXAuthSession(SDVKXKeys keys, const SDVKXAuthOptions& options);
VKXSession SDVKXAuthorizationRecordSession(SDVKXKeys keys, ByteView externalForm);
