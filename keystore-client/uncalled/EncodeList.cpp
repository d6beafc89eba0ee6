#include "keystore-client/uncalled/EncodeList.h"

#include <algorithm>

namespace {

using der::Tag;

int add(EncodeList& list, DerKey key, SecureBytes value) {
    if (key.size() > der::shortLengthMax) return encodeListFailed;
    list.entries.insert_or_assign(std::string(key), std::move(value));
    return 0;
}

}  // namespace

int encode_list_add_data(EncodeList& list, DerKey key, ByteView data) {
    return add(list, key, der::encode(Tag::octetString, data));
}

int encode_list_add_bool(EncodeList& list, DerKey key, bool value) {
    return add(list, key, der::encode(Tag::boolean, Bytes{value}));
}

int encode_list_add_number(EncodeList& list, DerKey key, std::int64_t value) {
    return add(list, key, der::encodeInteger(value));
}

int encode_list_add_string(EncodeList& list, DerKey key, std::string_view text) {
    return add(list, key, der::encode(Tag::utf8String, asBytes(text)));
}

int encode_list_add_list(EncodeList& list, DerKey key, const EncodeList& other) {
    SecureBytes dictionary;
    if (const int failure = encode_list_dict(other, &dictionary)) return failure;
    return add(list, key, std::move(dictionary));
}

int encode_list_add_der(EncodeList& list, DerKey key, ByteView encoded) {
    const auto element = der::read(encoded);
    return element ? add(list, key, secureCopy(element->whole)) : encodeListFailed;
}

int encode_list_add_key(EncodeList& list, DerKey key, DerKey value) {
    return value.size() > der::shortLengthMax ? encodeListFailed : encode_list_add_string(list, key, value);
}

int encode_list_cstr_add_data(EncodeList& list, std::string_view key, ByteView data) {
    return key.size() > der::shortLengthMax ? encodeListKeyTooLong : encode_list_add_data(list, key, data);
}

void encode_list_remove_key(EncodeList& list, DerKey key) {
    if (const auto entry = list.entries.find(key); entry != list.entries.end()) list.entries.erase(entry);
}

std::optional<ByteView> encode_list_get_data(const EncodeList& list, DerKey key, ValueExtent extent) {
    const auto entry = list.entries.find(key);
    const auto element = entry == list.entries.end() ? std::nullopt : der::read(entry->second);
    if (!element) return {};
    return extent == ValueExtent::whole ? element->whole : element->content;
}

std::optional<std::int64_t> encode_list_get_number(const EncodeList& list, DerKey key) {
    const auto value = encode_list_get_data(list, key, ValueExtent::whole);
    return value ? std::optional(der_get_number(*value)) : std::nullopt;
}

int encode_list_cstr_get_data(const EncodeList& list, std::string_view key, MutableByteView destination) {
    if (key.size() > der::shortLengthMax || !destination.data()) return encodeListFailed;
    const auto content = encode_list_get_data(list, key, ValueExtent::content);
    if (!content) return encodeListKeyAbsent;
    if (content->size() != destination.size()) return encodeListLengthDiffers;
    std::ranges::copy(*content, destination.begin());
    return 0;
}

void encode_list_merge_dict(EncodeList& list, ByteView dictionary) {
    der_dict_iterate(dictionary, [&](ByteView key, ByteView value) {
        encode_list_add_der(list, asText(der::read(key)->content), value);
        return true;
    });
}

void encode_list_merge_list(EncodeList& list, const EncodeList& other) {
    for (const auto& [key, value] : other.entries) list.entries.insert_or_assign(key, value);
}

int encode_list_dict(const EncodeList& list, SecureBytes* out) {
    if (!out || encode_list_is_empty(list)) return encodeListFailed;
    SecureBytes content;
    for (const auto& [key, value] : list.entries) append(content, der::encodeKeyed(key, value));
    *out = der::encode(Tag::set, content);
    return 0;
}

std::size_t encode_list_sizeof(const EncodeList& list) {
    SecureBytes dictionary;
    encode_list_dict(list, &dictionary);
    return dictionary.size();
}

bool encode_list_is_empty(const EncodeList& list) { return list.entries.empty(); }
