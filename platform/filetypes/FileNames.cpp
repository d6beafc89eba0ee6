#include "platform/filetypes/FileNames.h"

#include <climits>

#include "platform/filetypes/Types.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view blanks = " \t", digits = "0123456789";
constexpr std::size_t extensionsSizeMax = 64;  // so that a stem always has room

// The number that the whole text spells, if it is one to count on from.
std::optional<int> copyNumber(std::string_view text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    if (number == 0 || number == INT_MAX || number <= -INT_MAX || parseNumber<double>(text) != number) return {};
    return number;
}

// The last extension counts whatever it is, but for a number as in "App 1.4". Those before it do only when they are
// declared: "Report 2.5.pdf" has one.
std::string_view stemOf(std::string_view name) {
    std::string_view stem = name;
    for (std::size_t dot; (dot = stem.rfind('.')) != stem.npos && dot > 0 && name.size() - dot <= extensionsSizeMax;) {
        const std::string_view extension = stem.substr(dot + 1);
        const bool isLastWord = stem == name && extension.find_first_not_of(digits) != stem.npos &&
                                extension.find_first_of(blanks) == stem.npos;
        if (!isLastWord && !types::forExtension(extension)) break;
        stem = stem.substr(0, dot);
    }
    return stem;
}

// Never in the middle of a character.
std::string_view shortened(std::string_view text, std::size_t sizeMax) {
    if (text.size() <= sizeMax) return text;
    while (sizeMax > 1 && (text[sizeMax] & 0xC0) == 0x80) --sizeMax;
    return text.substr(0, sizeMax);
}

}  // namespace

std::string nextFileName(std::string_view name) {
    const std::string_view stem = stemOf(name);
    const std::size_t blank = stem.find_last_of(blanks);
    const auto number = blank == stem.npos ? std::nullopt : copyNumber(stem.substr(blank + 1));
    const std::string ending = " " + std::to_string(number.value_or(1) + 1) + std::string(name.substr(stem.size()));
    return std::string(shortened(number ? stem.substr(0, blank) : stem, NAME_MAX - ending.size())) + ending;
}
