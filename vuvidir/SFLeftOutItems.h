#pragma once

#include "platform/values/Value.h"

// The first few of many names. In a finished transfer's record they tell what it lacks: at the sender what could not be
// read, at the receiver what was announced in vain.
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

std::string namesText(const SFLeftOutItems& items);  // "a.txt, b.txt and 6 more"
