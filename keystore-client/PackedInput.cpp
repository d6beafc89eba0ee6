#include "keystore-client/PackedInput.h"

#include "platform/keystore/KeyStoreInterface.h"

SecureBytes vkx_pack_data(std::initializer_list<ByteView> items) {
    SecureBytes packed(wordSize);
    std::uint32_t count = 0;
    for (ByteView item : items) {
        if (!item.data()) continue;
        vkx_copy_packed_data(packed, item);
        ++count;
    }
    setWordAt(packed, 0, count);
    return packed;
}

void vkx_copy_packed_data(SecureBytes& destination, ByteView item) {
    appendWord(destination, item.size());
    append(destination, item);
    destination.resize(destination.size() + vkx_get_pad_size(item.size()));
}

std::size_t vkx_get_pad_size(std::size_t length) { return vkx::packedPadding(length); }
