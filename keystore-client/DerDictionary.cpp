#include "keystore-client/DerDictionary.h"

#include <algorithm>

namespace {

using der::Tag;

constexpr std::uint8_t signBit = 0x80;
constexpr std::size_t shortHeaderSize = 2;

std::optional<std::int64_t> readNumber(ByteView data) {
    const auto element = der::read(Tag::integer, data);
    if (!element || element->content.empty() || element->content.size() > sizeof(std::int64_t)) return {};
    std::uint64_t number = (element->content[0] & signBit) ? ~std::uint64_t{0} : 0;
    for (std::uint8_t byte : element->content) number = number << 8 | byte;
    return static_cast<std::int64_t>(number);
}

std::optional<ByteView> readData(std::optional<ByteView> value) {
    const auto element = der::read(Tag::octetString, value.value_or(ByteView{}));
    return element ? std::optional(element->content) : std::nullopt;
}

struct KeyAndValue {
    ByteView key, value;
};

std::optional<KeyAndValue> takeEntry(ByteView& entries) {
    const auto entry = der::take(Tag::sequence, entries);
    if (!entry) return {};
    ByteView value = entry->content;
    const auto key = der::take(Tag::utf8String, value);
    if (!key || key->whole.size() != shortHeaderSize + key->content.size()) return {};
    return KeyAndValue{key->whole, value};
}

}  // namespace

std::optional<der::Element> der_decode_any(ByteView data) { return der::read(data); }

std::optional<ByteView> der_skip_any(ByteView data) { return der::take(data) ? std::optional(data) : std::nullopt; }

std::int64_t der_get_number(ByteView data) { return readNumber(data).value_or(0); }

bool der_get_bool(ByteView data) {
    const auto element = der::read(Tag::boolean, data);
    return element && element->content.size() == 1 && element->content[0] != 0;
}

bool der_equal(ByteView a, ByteView b) {
    const auto first = der::read(a), second = der::read(b);
    return first && second ? std::ranges::equal(first->whole, second->whole) : !first && !second;
}

bool der_key_equal(DerKey key, ByteView data) { return der_equal(der::encode(Tag::utf8String, asBytes(key)), data); }

int der_compare(ByteView a, ByteView b) {
    const auto first = der::read(a), second = der::read(b);
    if (!first || !second) return derUndecodable;
    if (first->tag != second->tag) return first->tag < second->tag ? -1 : 1;
    const int order = asText(first->content).compare(asText(second->content));
    return (order > 0) - (order < 0);
}

std::optional<ByteView> decode_implicit_raw_octet_string(Tag tag, ByteView* content, ByteView data) {
    const auto element = der::take(tag, data);
    if (!element) return {};
    if (content) *content = element->content;
    return data;
}

std::optional<ByteView> decode_implicit_raw_octet_string_copy(Tag tag, MutableByteView destination, ByteView data) {
    ByteView content;
    const auto rest = decode_implicit_raw_octet_string(tag, &content, data);
    if (!rest || !destination.data()) return rest;
    if (content.size() != destination.size()) return {};
    std::ranges::copy(content, destination.begin());
    return rest;
}

std::optional<ByteView> decode_implicit_uint64(Tag tag, std::uint64_t* value, ByteView data) {
    ByteView content;
    const auto rest = decode_implicit_raw_octet_string(tag, &content, data);
    if (!rest || content.empty() || (content[0] & signBit)) return {};
    if (!value) return rest;
    while (content.size() > 1 && content[0] == 0) content = content.subspan(1);
    if (content.size() > sizeof *value) return {};
    *value = readBigEndian(content);
    return rest;
}

std::optional<ByteView> der_array_iterate(ByteView data, const std::function<bool(ByteView)>& callback) {
    const auto array = der::take(Tag::sequence, data);
    if (!array) return {};
    ByteView elements = array->content;
    while (const auto element = der::take(elements)) {
        if (!callback(element->whole)) break;
    }
    return data;
}

std::optional<ByteView> der_dict_iterate(ByteView data, const std::function<bool(ByteView, ByteView)>& callback) {
    const auto set = der::take(Tag::set, data);
    if (!set) return {};
    ByteView entries = set->content;
    while (const auto entry = takeEntry(entries)) {
        if (!callback(entry->key, entry->value)) break;
    }
    return data;
}

bool der_dict_is_well_formed(ByteView data) {
    const auto set = der::take(Tag::set, data);
    if (!set || !data.empty()) return false;
    for (ByteView entries = set->content; !entries.empty();) {
        auto entry = takeEntry(entries);
        if (!entry || !der::take(entry->value) || !entry->value.empty()) return false;
    }
    return true;
}

std::optional<ByteView> der_dict_find_value(DerKey key, ByteView data) {
    return der_dict_find_params(data, {key}).value(key);
}

std::optional<std::int64_t> der_dict_get_number(DerKey key, ByteView data) {
    return readNumber(der_dict_find_value(key, data).value_or(ByteView{}));
}

bool der_dict_get_bool(DerKey key, ByteView data) {
    return der_get_bool(der_dict_find_value(key, data).value_or(ByteView{}));
}

std::optional<ByteView> der_dict_get_data(DerKey key, ByteView data) {
    return readData(der_dict_find_value(key, data));
}

std::optional<ByteView> FindParams::value(DerKey key) const {
    const auto entry = std::ranges::find(wanted, key, &Wanted::key);
    return entry == wanted.end() ? std::nullopt : entry->value;
}

std::int64_t FindParams::number(DerKey key) const { return der_get_number(value(key).value_or(ByteView{})); }

std::optional<ByteView> FindParams::data(DerKey key) const { return readData(value(key)); }

bool dict_find_params_cb(ByteView key, ByteView value, FindParams& params) {
    if (params.found == params.wanted.size()) return false;
    const auto entry =
        std::ranges::find_if(params.wanted, [&](const auto& wanted) { return der_key_equal(wanted.key, key); });
    if (entry == params.wanted.end()) return true;
    if (entry->value) {
        params.duplicate = true;
        return false;
    }
    entry->value = value;
    ++params.found;
    return true;
}

FindParams der_dict_find_params(ByteView data, const std::vector<DerKey>& keys) {
    FindParams params;
    for (DerKey key : keys) params.wanted.push_back({key});
    der_dict_iterate(data, [&](ByteView key, ByteView value) { return dict_find_params_cb(key, value, params); });
    return params;
}
