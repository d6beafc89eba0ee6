#pragma once

#include "keystore-client/Operation.h"
#include "keystore-client/uncalled/EncodeList.h"
#include "platform/values/Value.h"

// A bag's configuration, as a dictionary of numbers and data. Keys that cannot be set are passed over; one that can
// must be among them.
vkx::Status vkx_set_configuration(vkx::KeyBagHandle keybag, ByteView passcode, const Dictionary& configuration);
vkx::Status vkx_get_configuration(vkx::KeyBagHandle keybag, Dictionary* configuration);

// The same in the form in which it travels.
namespace vkx {
Status sendConfiguration(KeyBagHandle keybag, const EncodeList& entries);
Operation configurationQuery(KeyBagHandle keybag, ReplyReader reader);
}  // namespace vkx
