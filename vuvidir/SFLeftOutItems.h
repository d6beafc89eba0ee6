#pragma once

#include "platform/values/Value.h"

// What a finished transfer lacks: at the sender what could not be read, at the receiver what was announced in vain.
struct SFLeftOutItems {
    std::uint64_t count = 0;
    std::vector<std::string> firstNames;

    void add(std::string_view name);

    Dictionary encode() const;
    static SFLeftOutItems decode(const Dictionary& fields);

    static void fields(auto& items, auto field) {
        field("count", items.count);
        field("firstNames", items.firstNames);
    }
};
