#pragma once

#include "keystore-client/DerKeys.h"
#include "keystore-client/Operation.h"

// Unlocking with a smartcard. A null reply drops the answer.
vkx::Status vkx_smartcard_register(vkx::KeyBagHandle keybag, std::uint64_t wordA, std::uint64_t wordB,
                                   std::uint32_t option, ByteView data, SecureBytes* reply);
vkx::Status vkx_smartcard_unregister(vkx::KeyBagHandle keybag);
vkx::Status vkx_smartcard_request_unlock(vkx::KeyBagHandle keybag, ByteView data, SecureBytes* reply);
vkx::Status vkx_smartcard_unlock(vkx::KeyBagHandle keybag, ByteView a, ByteView b, SecureBytes* reply);

// Readers of the blobs that those hand back. They answer 0 or -1; data points into the blob, and an absent number is 0.
int vkx_smartcard_get_foo(DerKey key, ByteView blob, ByteView* data);
int vkx_smartcard_get_foo(DerKey key, ByteView blob, std::int64_t* number);
int vkx_smartcard_get_sc_usk(ByteView blob, ByteView* data);
int vkx_smartcard_get_ec_pub(ByteView blob, ByteView* data);
int vkx_smartcard_get_mode(ByteView blob, std::uint32_t* mode);
int vkx_smartcard_get_version(ByteView blob, std::uint32_t* version);
