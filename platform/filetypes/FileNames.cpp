#include "platform/filetypes/FileNames.h"

#include <climits>

#include "platform/filetypes/Types.h"
#include "platform/values/Text.h"

namespace {

// The number that the whole text spells, if it is one to count on from.
std::optional<int> copyNumber(std::string_view text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    if (number == 0 || number == INT_MAX || number <= -INT_MAX || parseNumber<double>(text) != number) return {};
    return number;
}

}  // namespace

std::string nextFileName(std::string_view name) {
    std::string_view base = name;
    for (std::size_t dot; (dot = base.rfind('.')) != base.npos && dot > 0 && types::forExtension(base.substr(dot + 1));)
        base = base.substr(0, dot);
    const std::string extensions(name.substr(base.size()));

    const std::size_t blank = base.find_last_of(" \t");
    const auto number = blank == base.npos ? std::nullopt : copyNumber(base.substr(blank + 1));
    if (!number) return std::string(base) + " 2" + extensions;
    return std::string(base.substr(0, blank)) + " " + std::to_string(*number + 1) + extensions;
}
