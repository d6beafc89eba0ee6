#pragma once

#include "keystore-client/Operation.h"

// A passcode that the client stretches itself (PBKDF2-HMAC-SHA256), so that the bag is unlocked with the 32 derived
// bytes. Deriving blocks the caller: for some seconds with the slow type.

inline constexpr std::uint32_t vkx_prederived_type_slow = 1;  // 10,000,000 iterations
inline constexpr std::uint32_t vkx_prederived_type_fast = 2;  // 1000

struct vkx_prederived {
    static constexpr std::uint32_t validMagic = 0x766b7870;  // 'vkxp'

    std::uint32_t magic = validMagic;
    std::uint32_t iterations = 0;
    Bytes salt;
    std::uint32_t type = 0;
};
using vkx_prederived_ref = std::unique_ptr<vkx_prederived>;

// Those that answer an int answer 0 or -1.
int vkx_prederived_create(vkx::KeyBagHandle keybag, ByteView passcode, std::uint32_t type, vkx_prederived_ref* context);
bool vkx_prederived_is_enabled(vkx::KeyBagHandle keybag, vkx_prederived_ref* context);
// The status of the unlock, or -1 when no key could be derived.
vkx::Status vkx_prederived_unlock_keybag(vkx::KeyBagHandle keybag, ByteView passcode, const vkx_prederived* context);
// Replaces the context by one with a new salt, but only on success.
int vkx_prederived_change_secret(vkx::KeyBagHandle keybag, ByteView oldPasscode, ByteView newPasscode,
                                 vkx_prederived_ref* context);
