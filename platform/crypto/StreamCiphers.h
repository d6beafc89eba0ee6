#pragma once

#include <memory>

#include "platform/values/Bytes.h"

struct evp_cipher_ctx_st;
struct evp_mac_ctx_st;

// AES-256-CTR with a zero IV, over what comes in pieces: a key may serve one message only.
class Aes256Ctr {
public:
    explicit Aes256Ctr(ByteView key);  // 32 bytes

    void apply(Bytes& piece);  // encrypts, or decrypts

private:
    std::unique_ptr<evp_cipher_ctx_st, void (*)(evp_cipher_ctx_st*)> context_;
};

// The HMAC-SHA256 of what comes in pieces.
class HmacSha256 {
public:
    static constexpr std::size_t size = 32;

    explicit HmacSha256(ByteView key);

    void add(ByteView data);
    Bytes finish();  // once

private:
    std::unique_ptr<evp_mac_ctx_st, void (*)(evp_mac_ctx_st*)> context_;
};
