/*
 * Counts left-out items while holding only a bounded sample of their names.
 */
#include "vuvidir/SFLeftOutItems.h"

#include <algorithm>

#include "platform/values/RecordFields.h"
#include "platform/values/Text.h"

void SFLeftOutItems::add(std::string_view name) {
    constexpr std::size_t namesMax = 5, nameSizeMax = 4096;
    // The cut may fall inside a multi-byte character, so the bytes go through code points and
    // back.
    std::string text = toUtf8(toCodePoints(name.substr(0, nameSizeMax)));
    if (std::ranges::count(firstNames, text) > 0) return;
    // Seven different names give a count of 7 and five kept names.
    ++count;
    if (firstNames.size() < namesMax) firstNames.push_back(std::move(text));
}

Dictionary SFLeftOutItems::encode() const { return recordFields::encode(*this); }

SFLeftOutItems SFLeftOutItems::decode(const Dictionary& fields) { return recordFields::decode<SFLeftOutItems>(fields); }
