#pragma once

#include <array>

#include "keystore-client/Operation.h"

// The stash, recovery from an escrow bag, and the backup bag.

vkx::Status vkx_stash_create(vkx::KeyBagHandle keybag, std::uint32_t option, ByteView passcode);
vkx::Status vkx_stash_load(vkx::KeyBagHandle keybag);
vkx::Status vkx_stash_verify(vkx::KeyBagHandle keybag, bool* verified);  // false after a failed call
vkx::Status vkx_stash_commit(vkx::KeyBagHandle keybag);
vkx::Status vkx_stash_destroy();
vkx::Status vkx_stash_enable(vkx::KeyBagHandle keybag);
vkx::Status vkx_stash_persist(vkx::KeyBagHandle keybag);
// A mode whose low 32 bits are not all zero asks for a reply.
vkx::Status vkx_stash_escrow(vkx::KeyBagHandle keybag, std::uint64_t mode, std::uint64_t word, std::int32_t value,
                             ByteView data, SecureBytes* reply);

vkx::Status vkx_recover_with_escrow_bag(vkx::KeyBagHandle keybag, ByteView a, ByteView b, ByteView c);

vkx::Status vkx_drain_backup_keys(vkx::KeyBagHandle keybag, SecureBytes* keys);
vkx::Status vkx_clear_backup_bag(vkx::KeyBagHandle keybag);
vkx::Status vkx_set_backup_bag(vkx::KeyBagHandle keybag, std::int32_t value, ByteView passcode, SecureBytes* bag);
vkx::Status vkx_make_public_backup_bag(vkx::KeyBagHandle keybag, vkx::KeyBagHandle* handle);

using vkx_backup_wrapped_key = std::array<std::uint8_t, 108>;
vkx::Status vkx_rewrap_key_for_backup(ByteView key, std::int32_t valueA, std::int32_t valueB, std::uint64_t wordC,
                                      std::uint64_t wordD, vkx_backup_wrapped_key* wrapped);
