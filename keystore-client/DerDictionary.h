#pragma once

#include <functional>

#include "keystore-client/DerKeys.h"
#include "platform/keystore/Der.h"

// Reads the dictionaries of the key store: a SET of SEQUENCEs, each of a UTF8String key and a value.
// Nothing here fails loudly: malformed input ends a walk, and what is absent or undecodable reads as 0, false or
// nothing. All views point into the caller's data.

// Single elements, at the start of the data.
std::optional<der::Element> der_decode_any(ByteView data);
std::optional<ByteView> der_skip_any(ByteView data);  // what follows the element
std::int64_t der_get_number(ByteView data);
bool der_get_bool(ByteView data);
bool der_equal(ByteView a, ByteView b);  // two undecodable elements are equal
bool der_key_equal(DerKey key, ByteView data);

// -1, 0 or 1: by tag, then by content, of which the shorter comes first when it is the start of the other.
inline constexpr int derUndecodable = -3;
int der_compare(ByteView a, ByteView b);

// One element with the given tag. These answer what follows it, or nothing.
std::optional<ByteView> decode_implicit_raw_octet_string(der::Tag tag, ByteView* content, ByteView data);
// The content must fill the destination exactly. Without a destination it is only skipped.
std::optional<ByteView> decode_implicit_raw_octet_string_copy(der::Tag tag, MutableByteView destination, ByteView data);
std::optional<ByteView> decode_implicit_uint64(der::Tag tag, std::uint64_t* value, ByteView data);

// Walks go on while the callback answers true. They answer what follows the SEQUENCE or SET, or nothing.
std::optional<ByteView> der_array_iterate(ByteView data, const std::function<bool(ByteView element)>& callback);
std::optional<ByteView> der_dict_iterate(ByteView data,
                                         const std::function<bool(ByteView key, ByteView value)>& callback);

// One SET with nothing behind it, in which every entry has a key and one value.
bool der_dict_is_well_formed(ByteView data);

// Of two entries with one key these read the first.
std::optional<ByteView> der_dict_find_value(DerKey key, ByteView data);
std::optional<std::int64_t> der_dict_get_number(DerKey key, ByteView data);
bool der_dict_get_bool(DerKey key, ByteView data);
std::optional<ByteView> der_dict_get_data(DerKey key, ByteView data);

// The values of several wanted keys, found in one walk.
struct FindParams {
    struct Wanted {
        DerKey key;
        std::optional<ByteView> value;
    };
    std::vector<Wanted> wanted;
    std::size_t found = 0;
    bool duplicate = false;  // a wanted key came twice: the walk stopped there

    std::optional<ByteView> value(DerKey key) const;
    std::int64_t number(DerKey key) const;
    std::optional<ByteView> data(DerKey key) const;  // the content of an OCTET STRING
};
bool dict_find_params_cb(ByteView key, ByteView value, FindParams& params);
FindParams der_dict_find_params(ByteView data, const std::vector<DerKey>& keys);
