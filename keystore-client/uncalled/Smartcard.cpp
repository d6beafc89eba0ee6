#include "keystore-client/uncalled/Smartcard.h"

#include "keystore-client/DerDictionary.h"
#include "keystore-client/PackedInput.h"

using namespace vkx;

namespace {

constexpr std::size_t smartcardReplyCapacity = 2048;

Status exchange(Selector selector, std::vector<Scalar> scalars, ByteView input, SecureBytes* reply) {
    return perform({.selector = selector,
                    .scalars = std::move(scalars),
                    .input = input,
                    .replyCapacity = smartcardReplyCapacity,
                    .reply = copyTo(reply)});
}

int readWord(DerKey key, ByteView blob, std::uint32_t* word) {
    std::int64_t number = 0;
    if (!word || vkx_smartcard_get_foo(key, blob, &number) != 0) return -1;
    *word = number;
    return 0;
}

}  // namespace

Status vkx_smartcard_register(KeyBagHandle keybag, std::uint64_t wordA, std::uint64_t wordB, std::uint32_t option,
                              ByteView data, SecureBytes* reply) {
    return exchange(Selector::smartcardRegister, {keybag, option, wordA, wordB}, data, reply);
}

Status vkx_smartcard_unregister(KeyBagHandle keybag) { return perform({Selector::smartcardUnregister, {keybag}}); }

Status vkx_smartcard_request_unlock(KeyBagHandle keybag, ByteView data, SecureBytes* reply) {
    return exchange(Selector::smartcardRequestUnlock, {keybag}, data, reply);
}

Status vkx_smartcard_unlock(KeyBagHandle keybag, ByteView a, ByteView b, SecureBytes* reply) {
    return exchange(Selector::smartcardUnlock, {keybag}, vkx_pack_data({a, b}), reply);
}

int vkx_smartcard_get_foo(DerKey key, ByteView blob, ByteView* data) {
    const auto found = der_dict_get_data(key, blob);
    if (!data || !found) return -1;
    *data = *found;
    return 0;
}

int vkx_smartcard_get_foo(DerKey key, ByteView blob, std::int64_t* number) {
    if (!number || blob.empty()) return -1;
    *number = der_dict_get_number(key, blob).value_or(0);
    return 0;
}

int vkx_smartcard_get_sc_usk(ByteView blob, ByteView* data) {
    return vkx_smartcard_get_foo(der_key_sc_enc_sc_usk, blob, data);
}

int vkx_smartcard_get_ec_pub(ByteView blob, ByteView* data) {
    return vkx_smartcard_get_foo(der_key_sc_auth_eph_pub, blob, data);
}

int vkx_smartcard_get_mode(ByteView blob, std::uint32_t* mode) { return readWord(der_key_sc_auth_mode, blob, mode); }

int vkx_smartcard_get_version(ByteView blob, std::uint32_t* version) {
    return readWord(der_key_sc_auth_version, blob, version);
}
