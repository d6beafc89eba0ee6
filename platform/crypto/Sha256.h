#pragma once

#include <memory>

#include "platform/values/Bytes.h"

struct evp_md_ctx_st;

// The SHA-256 of what comes in pieces.
class Sha256 {
public:
    Sha256();

    void add(ByteView data);
    Bytes finish();  // once

private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};
