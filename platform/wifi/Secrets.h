#pragma once

#include "platform/values/Result.h"

// This library's items in the keychain. One that is not there reads as the status -6727.
namespace wifi {

struct Secret {
    std::string service, account;

    Result<Bytes> read() const;
    Result<void> write(Bytes data) const;
    Result<void> addUnlessStored(Bytes data) const;
    Result<void> remove() const;
};

}  // namespace wifi
