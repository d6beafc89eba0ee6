#pragma once

#include "keystore-client/KeyBags.h"

// The other kinds of key bags, loading and saving them, and wrapping keys with their class keys.

vkx::Status vkx_create_escrow_bag(ByteView passcode, std::int32_t param, vkx::KeyBagHandle* handle);
vkx::Status vkx_create_escrow_bag_with_auth(ByteView auth, ByteView passcode, std::int32_t param,
                                            vkx::KeyBagHandle* handle);
vkx::Status vkx_create_sync_bag(ByteView passcode, std::int32_t param, vkx::KeyBagHandle* handle);
vkx::Status vkx_create_sync_bag_with_auth(ByteView auth, ByteView passcode, std::int32_t param,
                                          vkx::KeyBagHandle* handle);
vkx::Status vkx_invalidate_sync_bags();
vkx::Status vkx_unlock_with_sync_bag(ByteView syncBag, ByteView passcode, vkx::KeyBagHandle keybag);

vkx::Status vkx_load_bag(ByteView bag, vkx::KeyBagHandle* handle);
vkx::Status vkx_invalidate_bag(ByteView bag);
vkx::Status vkx_unload_session_bags(vkx::KeyBagHandle keybag);
vkx::Status vkx_save_bag(vkx::KeyBagHandle keybag, SecureBytes* bag);

vkx::Status vkx_unlock_bag(vkx::KeyBagHandle keybag, ByteView passcode);

vkx::Status vkx_change_secret_se(vkx::KeyBagHandle keybag, ByteView oldPasscode, ByteView newPasscode, ByteView seDataA,
                                 ByteView seDataB, std::uint8_t seByte, std::uint32_t option, std::uint32_t* value);
vkx::Status vkx_change_secret(vkx::KeyBagHandle keybag, ByteView oldPasscode, ByteView newPasscode,
                              std::uint32_t option, std::uint32_t* value);

// These write into the caller's buffer and tell how much. The class that was used is optional.
vkx::Status vkx_wrap_key(ByteView key, std::int32_t keyClass, vkx::KeyBagHandle keybag, MutableByteView wrapped,
                         std::size_t* wrappedLength, std::int32_t* usedClass);
vkx::Status vkx_unwrap_key(ByteView wrapped, std::int32_t keyClass, vkx::KeyBagHandle keybag, MutableByteView key,
                           std::size_t* keyLength);

vkx::Status vkx_get_system(vkx::KeyBagHandle keybag, vkx::KeyBagHandle* system);
vkx::Status vkx_set_system_with_passcode(vkx::KeyBagHandle keybag, vkx::KeyBagHandle system, ByteView passcode);
vkx::Status vkx_set_system(vkx::KeyBagHandle keybag, vkx::KeyBagHandle system);

vkx::Status vkx_set_keybag_for_volume_with_cookie(vkx::KeyBagHandle keybag, const Uuid* volume, std::uint32_t flags,
                                                  ByteView cookie);
vkx::Status vkx_set_keybag_for_volume(vkx::KeyBagHandle keybag, const Uuid* volume, std::uint32_t flags);
vkx::Status vkx_copy_volume_cookie(vkx::KeyBagHandle keybag, SecureBytes* cookie);
