#include "platform/launch/Options.h"

#include <algorithm>

bool takeFlag(Arguments& arguments, std::string_view name) { return std::erase(arguments, name) > 0; }

std::optional<std::string> takeOption(Arguments& arguments, std::string_view name) {
    const auto option = std::ranges::find(arguments, name);
    if (arguments.end() - option < 2) return {};
    std::string value = std::move(option[1]);
    arguments.erase(option, option + 2);
    return value;
}
