#pragma once

#include "platform/values/RecordFields.h"

namespace chunkvault {

// Names a stored file. Whoever has it may fetch the file.
struct Receipt {
    std::string url;    // cannot be guessed
    std::string owner;  // the device that has uploaded it
    Bytes signature;    // the SHA-256 of the stored bytes
    std::uint64_t size = 0;

    bool operator==(const Receipt&) const = default;
    static void fields(auto& receipt, auto field) {
        field("url", receipt.url);
        field("owner", receipt.owner);
        field("signature", receipt.signature);
        field("size", receipt.size);
    }
};

}  // namespace chunkvault
