#include "keystore-client/uncalled/VolumeKeyCodecs.h"

#include <algorithm>

#include "keystore-client/uncalled/EncodeList.h"

namespace {

constexpr std::uint32_t blobHasCapabilities = 0x400;

bool prepend(MutableByteView& room, ByteView bytes) {
    if (bytes.size() > room.size()) return false;
    std::ranges::copy(bytes, room.last(bytes.size()).begin());
    room = room.first(room.size() - bytes.size());
    return true;
}

std::optional<MutableByteView> takeItem(MutableByteView& data) {
    const auto element = der::read(der::Tag::octetString, data);
    if (!element) return {};
    const MutableByteView content = data.first(element->whole.size()).last(element->content.size());
    data = data.subspan(element->whole.size());
    return content;
}

bool copyIfItFits(std::optional<ByteView> bytes, MutableByteView destination) {
    if (!bytes || bytes->size() > destination.size()) return false;
    std::ranges::copy(*bytes, destination.begin());
    return true;
}

}  // namespace

bool encode_qm_data(MutableByteView& room, ByteView item) {
    return prepend(room, der::encode(der::Tag::octetString, item));
}

bool encode_qm_key(MutableByteView& room, const vkx_qm_key* key) {
    const vkx_qm_key sent = key ? *key : vkx_qm_key{};
    SecureBytes attribute;
    appendWord(attribute, sent.attribute);
    return encode_qm_data(room, attribute) && encode_qm_data(room, sent.data);
}

bool encode_qm_params(MutableByteView& room, const vkx_qm_params* params) {
    return encode_qm_data(room, params ? ByteView(*params) : ByteView{});
}

bool encode_qm_sequence(MutableByteView& room, std::size_t contentSize) {
    return prepend(room, der::header(der::Tag::sequence, contentSize));
}

std::size_t der_sizeof_qm_data(ByteView item) { return der::encodedSize(der::Tag::octetString, item.size()); }

std::size_t der_sizeof_qm_key(const vkx_qm_key* key) {
    return der_sizeof_qm_data(key ? key->data : vkx_qm_data{}) + der::encodedSize(der::Tag::octetString, wordSize);
}

bool decode_qm_data(MutableByteView& data, QmDecoding decoding, vkx_qm_data* item) {
    if (!item) return true;
    const auto content = takeItem(data);
    if (!content || (decoding == QmDecoding::copy && !copyIfItFits(content, *item))) return false;
    *item = decoding == QmDecoding::copy ? item->first(content->size()) : *content;
    return true;
}

bool decode_qm_key(MutableByteView& data, QmDecoding decoding, vkx_qm_key* key) {
    if (!key) return true;
    if (!decode_qm_data(data, decoding, &key->data)) return false;
    std::array<std::uint8_t, wordSize> attribute{};
    if (!copyIfItFits(takeItem(data), attribute)) return false;
    key->attribute = wordAt(attribute, 0);
    return true;
}

bool decode_qm_params(MutableByteView& data, vkx_qm_params* params) {
    return !params || copyIfItFits(takeItem(data), *params);
}

int decode_qm_blob_state(ByteView data, vkx_qm_blob_state* state) {
    if (data.empty() || !state) return -1;
    *state = {};
    const FindParams found = der_dict_find_params(
        data, {der_key_type, der_key_uuid, der_key_id, der_key_flags, der_key_version, der_key_state_failed_attempts,
               der_key_state_failed_attempts_other, der_key_state_backoff, der_key_state_backoff_other,
               der_key_config_max_unlock_attempts, der_key_state_reserved, der_key_config_capabilities});
    state->type = found.number(der_key_type);
    if (!copyIfItFits(found.data(der_key_uuid), state->uuid.bytes)) return -1;
    if (!copyIfItFits(found.data(der_key_id), state->id.bytes)) return -1;
    state->flags = found.number(der_key_flags);
    state->version = found.number(der_key_version);
    state->failed_attempts = found.number(der_key_state_failed_attempts);
    state->failed_attempts_other = found.number(der_key_state_failed_attempts_other);
    state->max_unlock_attempts = found.number(der_key_config_max_unlock_attempts);
    state->backoff = found.number(der_key_state_backoff);
    state->backoff_other = found.number(der_key_state_backoff_other);
    const auto reserved = found.data(der_key_state_reserved);
    if (!reserved) return -1;
    std::copy_n(reserved->begin(), std::min(reserved->size(), state->reserved.size()), state->reserved.begin());
    if (state->flags & blobHasCapabilities) state->capabilities = found.number(der_key_config_capabilities);
    return 0;
}

int encode_qm_params_internal(const vkx_qm_options* options, SecureBytes* dictionary) {
    if (!dictionary) return qmOptionsNotEncoded;
    dictionary->clear();
    if (!options) return 0;
    EncodeList list;
    encode_list_cstr_add_data(list, QM_ENCODE_KEY_OPTIONS, *options);
    return encode_list_dict(list, dictionary) == 0 ? 0 : qmOptionsNotEncoded;
}

int decode_qm_params_internal(ByteView dictionary, vkx_qm_options* options) {
    if (dictionary.empty() || !options) return -1;
    *options = {};
    const auto value = der_dict_get_data(QM_ENCODE_KEY_OPTIONS, dictionary);
    if (value && value->size() == options->size()) std::ranges::copy(*value, options->begin());
    return 0;
}
