#pragma once

#include "keystore-client/Operation.h"

// Commands for the secure element.

vkx::Status vkx_se_fail(vkx::KeyBagHandle keybag);
vkx::Status vkx_se_set_healthy(std::int32_t healthy);
vkx::Status vkx_se_set_secret(vkx::KeyBagHandle keybag, ByteView secret);
vkx::Status vkx_se_recover(vkx::KeyBagHandle keybag, std::uint64_t wordA, std::uint64_t wordB);
vkx::Status vkx_se_set_nonce(vkx::KeyBagHandle keybag, ByteView nonce);
vkx::Status vkx_se_support_in_rm(std::uint64_t word);
vkx::Status vkx_se_stage_stash();

// Stores what the reply holds: a token of 16 bytes, a slot from 0 to 255. With a token of another length, neither.
vkx::Status vkx_se_get_reset_token(vkx::KeyBagHandle keybag, SecureBytes* token, std::uint8_t* slot);
vkx::Status vkx_se_get_reset_pubkey(vkx::KeyBagHandle keybag, SecureBytes* key);
vkx::Status vkx_se_get_reset_sig(vkx::KeyBagHandle keybag, SecureBytes* signature);
vkx::Status vkx_se_delete_reset_token(vkx::KeyBagHandle keybag);
