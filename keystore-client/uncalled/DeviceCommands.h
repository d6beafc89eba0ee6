#pragma once

#include "keystore-client/Operation.h"

// What concerns the device as a whole: its state, its lock, assertions that keep a bag unlocked, and maintenance.

// A field whose key the key store leaves out is 0.
struct [[gnu::packed]] vkx_device_state {
    std::uint32_t state = 0;
    std::uint32_t lock_state = 0;
    std::int64_t backoff = 0;
    std::uint32_t failed_attempts = 0;
    std::uint32_t generation_state = 0;
    std::uint8_t assertion_set = 0;
    std::uint8_t grace_period_enabled = 0;
    std::int64_t recovery_countdown = 0;
    std::int64_t reserved = 0;
};
static_assert(sizeof(vkx_device_state) == 42);

vkx::Status vkx_get_device_state(vkx::KeyBagHandle keybag, vkx_device_state* state);
vkx::Status vkx_get_extended_device_state(vkx::KeyBagHandle keybag, vkx_device_state* state);
int decode_extended_state(ByteView data, vkx_device_state* state);  // 0, or -1 for what is no dictionary

vkx::Status vkx_lock_device(vkx::KeyBagHandle keybag, std::int32_t flag);
vkx::Status vkx_unlock_device(vkx::KeyBagHandle keybag, ByteView passcode);

vkx::Status vkx_assert_hold(vkx::KeyBagHandle keybag, std::uint32_t type, std::uint64_t timeout);
vkx::Status vkx_assert_drop(vkx::KeyBagHandle keybag, std::uint32_t type);
vkx::Status vkx_assert_promote(vkx::KeyBagHandle keybag, std::uint32_t type);
vkx::Status vkx_assert_consume(vkx::KeyBagHandle keybag);

vkx::Status vkx_generation(vkx::KeyBagHandle keybag, std::uint32_t option, std::uint32_t* value);
vkx::Status vkx_verify_password(vkx::KeyBagHandle keybag, ByteView passcode, ByteView second);
vkx::Status vkx_auth_token_create(vkx::KeyBagHandle keybag, ByteView passcode, std::uint32_t option,
                                  MutableByteView token, std::size_t* tokenLength);
vkx::Status vkx_drop_auxiliary_auth_by_uid(std::uint32_t uid);
vkx::Status vkx_drop_auxiliary_auth_by_handle(vkx::KeyBagHandle keybag);

vkx::Status vkx_migrate_s_key(vkx::KeyBagHandle keybag, std::uint32_t optionA, std::uint64_t word,
                              std::uint32_t optionB, ByteView data);
vkx::Status vkx_obliterate_class_d();
vkx::Status vkx_internal_state();
vkx::Status vkx_lower_iteration_count();
vkx::Status vkx_module_set_options(std::uint32_t which, std::uint64_t value);
vkx::Status vkx_module_get_options(std::uint32_t which, std::uint64_t* value);
vkx::Status vkx_get_internal_info(vkx::KeyBagHandle keybag, SecureBytes* info);
