#pragma once

#include <array>

#include "keystore-client/DerKeys.h"
#include "platform/values/Uuid.h"

// The items of which volume-key requests and replies are made. Each is an OCTET STRING, an absent one an empty one.

// In a request the bytes to send. In a reply the caller's buffer, which decoding cuts to what was written.
using vkx_qm_data = MutableByteView;

struct vkx_qm_key {
    vkx_qm_data data;
    std::uint32_t attribute = 0;
};

using vkx_qm_params = std::array<std::uint8_t, 24>;
using vkx_qm_options = std::array<std::uint8_t, 8>;
inline constexpr DerKey QM_ENCODE_KEY_OPTIONS = "options";

struct vkx_qm_blob_state {
    std::uint32_t type = 0;
    Uuid uuid;
    Uuid id;
    std::uint32_t flags = 0;
    std::uint32_t version = 0;
    std::uint32_t failed_attempts = 0;
    std::uint32_t failed_attempts_other = 0;
    std::uint32_t backoff = 0;
    std::uint32_t backoff_other = 0;
    std::uint32_t max_unlock_attempts = 0;
    std::array<std::uint8_t, 8> reserved{};
    std::uint64_t capabilities = 0;
};
static_assert(sizeof(vkx_qm_blob_state) == 80);

// Encoders write backwards: at the end of the room, which they cut to what is still free. False: it does not fit.
bool encode_qm_data(MutableByteView& room, ByteView item);
bool encode_qm_key(MutableByteView& room, const vkx_qm_key* key);
bool encode_qm_params(MutableByteView& room, const vkx_qm_params* params);
bool encode_qm_sequence(MutableByteView& room, std::size_t contentSize);  // the header in front of the items
std::size_t der_sizeof_qm_data(ByteView item);
std::size_t der_sizeof_qm_key(const vkx_qm_key* key);

// Decoders take an item off the front of the data; with a null output they take nothing and succeed.
enum class QmDecoding { copy, inPlace };
bool decode_qm_data(MutableByteView& data, QmDecoding decoding, vkx_qm_data* item);
bool decode_qm_key(MutableByteView& data, QmDecoding decoding, vkx_qm_key* key);
bool decode_qm_params(MutableByteView& data, vkx_qm_params* params);  // an empty item leaves them alone

int decode_qm_blob_state(ByteView data, vkx_qm_blob_state* state);  // 0 or -1

inline constexpr int qmOptionsNotEncoded = -23;
int encode_qm_params_internal(const vkx_qm_options* options, SecureBytes* dictionary);  // no options: no bytes
int decode_qm_params_internal(ByteView dictionary, vkx_qm_options* options);            // 0 or -1
