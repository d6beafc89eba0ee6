#pragma once

#include <map>

#include "keystore-client/DerDictionary.h"

// A dictionary that is being written. Its entries are sorted by their key's text, "ab" before "b": that is not the
// order of an X.690 SET OF. All that it held is zeroed when it goes.
struct EncodeList {
    std::map<std::string, SecureBytes, std::less<>> entries;  // each value is one whole element
};

// What the functions that answer an int answer in place of 0. A failure leaves the list as it was.
inline constexpr int encodeListFailed = -1, encodeListKeyAbsent = -3, encodeListKeyTooLong = -11,
                     encodeListLengthDiffers = -19;

// What is added or merged in wins over what the list holds.
int encode_list_add_data(EncodeList& list, DerKey key, ByteView data);
int encode_list_add_bool(EncodeList& list, DerKey key, bool value);  // true is written as 1, not as 0xff
int encode_list_add_number(EncodeList& list, DerKey key, std::int64_t value);
int encode_list_add_string(EncodeList& list, DerKey key, std::string_view text);
int encode_list_add_list(EncodeList& list, DerKey key, const EncodeList& other);
int encode_list_add_der(EncodeList& list, DerKey key, ByteView encoded);  // the element at its start
int encode_list_add_key(EncodeList& list, DerKey key, DerKey value);
int encode_list_cstr_add_data(EncodeList& list, std::string_view key, ByteView data);
void encode_list_merge_dict(EncodeList& list, ByteView dictionary);
void encode_list_merge_list(EncodeList& list, const EncodeList& other);
void encode_list_remove_key(EncodeList& list, DerKey key);

enum class ValueExtent { content, whole };
std::optional<ByteView> encode_list_get_data(const EncodeList& list, DerKey key, ValueExtent extent);
std::optional<std::int64_t> encode_list_get_number(const EncodeList& list, DerKey key);
// The value must fill the destination exactly.
int encode_list_cstr_get_data(const EncodeList& list, std::string_view key, MutableByteView destination);

int encode_list_dict(const EncodeList& list, SecureBytes* out);  // fails for an empty list
std::size_t encode_list_sizeof(const EncodeList& list);          // 0 for an empty list
bool encode_list_is_empty(const EncodeList& list);
