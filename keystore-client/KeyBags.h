#pragma once

#include "keystore-client/Operation.h"
#include "platform/values/Uuid.h"

// Key bags: making and locking them. The other commands for bags are in uncalled/BagCommands.h.

vkx::Status _create_bag(ByteView passcode, ByteView auth, std::uint32_t type, std::int32_t param,
                        vkx::KeyBagHandle* handle);  // of any kind
vkx::Status vkx_create_bag(ByteView passcode, std::uint32_t type, vkx::KeyBagHandle* handle);
vkx::Status vkx_unload_bag(vkx::KeyBagHandle keybag);
vkx::Status vkx_lock_bag(vkx::KeyBagHandle keybag);
vkx::Status vkx_get_lock_state(vkx::KeyBagHandle keybag, std::uint32_t* state);
vkx::Status vkx_get_bag_uuid(vkx::KeyBagHandle keybag, Uuid* uuid);
