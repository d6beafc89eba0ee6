#pragma once

#include "platform/keychain/KeychainKeys.h"
#include "platform/values/Result.h"

namespace keychain {

// A caller's dictionary, checked and taken apart.
struct Request {
    enum class Use { query, write };

    static Result<Request> parse(const Dictionary& given, Use use);  // fails with kKeychainBadQuery

    bool matches(const Dictionary& item) const;  // by the attributes

    Dictionary attributes;
    std::optional<Bytes> data, reference;
    bool returnsData = false, returnsAttributes = false, returnsReference = false;
    bool takesAll = false, usesTombstones = true;
};

// What follows is about the attributes of a whole item.

Dictionary withDefaults(Dictionary item);
Bytes identityOf(const Dictionary& item);  // a digest
bool travels(const Dictionary& item);
bool needsUnlockedBag(const Dictionary& item);
bool fitsBounds(const Dictionary& item, ByteView data);
Date modificationDateOf(const Dictionary& item);

}  // namespace keychain
