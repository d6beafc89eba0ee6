#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Timer.h"
#include "platform/values/Value.h"

// Takes a text out of a card's user info, and wipes it there. Empty: there is none.
SecureBytes takeSecret(Dictionary& userInfo, std::string_view key);

// A code that a card has without asking the user. It is tried once, when the peer judges tries, and then forgotten: a
// wrong one would be wrong for ever. On the main queue.
class KnownCode {
public:
    KnownCode(std::string_view code, std::function<void(std::string code)> tryCode);

    // For each prompt. False: it has had its try.
    bool answer(std::int32_t throttleSeconds);

private:
    SecureBytes code_;
    bool used_ = false;
    Timer throttle_;
};
