/*
 * Writes a UUID as text and reads it back, accepting either case but only the dashes that text()
 * itself would set.
 */
#include "platform/values/Uuid.h"

#include <algorithm>

#include "platform/values/Bytes.h"
#include "platform/values/Text.h"

std::string Uuid::text() const {
    std::string text = upperAscii(toHex(bytes));
    // The places count the dashes already set, so they must go in from left to right.
    for (std::size_t dash : {8, 13, 18, 23}) text.insert(dash, 1, '-');
    return text;
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
    std::string digits(text);
    std::erase(digits, '-');
    const auto bytes = fromHex(digits);
    Uuid uuid;
    if (!bytes || bytes->size() != uuid.bytes.size()) return {};
    std::ranges::copy(*bytes, uuid.bytes.begin());
    // The digits were read without their dashes, so only this comparison notices one that is
    // missing or misplaced.
    if (!equalIgnoringCase(uuid.text(), text)) return {};
    return uuid;
}
