#pragma once

#include "platform/crypto/SecureBytes.h"

// Several buffers as one structure input: their count, then of each its length, its bytes and padding to a word.
// An absent item, a view without an address, is left out and not counted; one that is only empty is sent.
SecureBytes vkx_pack_data(std::initializer_list<ByteView> items);

void vkx_copy_packed_data(SecureBytes& destination, ByteView item);  // appends
std::size_t vkx_get_pad_size(std::size_t length);
