/*
 * Searches the arguments as far as "--" and erases what it finds: every copy of a flag, but only
 * the first match of an option.
 */
#include "platform/launch/Options.h"

#include <algorithm>

bool takeFlag(Arguments& arguments, std::string_view name) {
    const auto end = std::ranges::find(arguments, "--");
    const auto kept = std::remove(arguments.begin(), end, name);
    const bool found = kept != end;
    arguments.erase(kept, end);
    return found;
}

std::optional<std::string> takeOption(Arguments& arguments, std::string_view name) {
    const std::string joined = std::string(name) + "=";
    for (auto word = arguments.begin(); word != arguments.end() && *word != "--"; ++word) {
        // A bare name at the very end has no value, so it is left in place.
        const bool apart = *word == name && word + 1 != arguments.end();
        if (!apart && !word->starts_with(joined)) continue;
        std::string value = apart ? word[1] : word->substr(joined.size());
        // Erases two words for "NAME VALUE" and one for "NAME=VALUE".
        arguments.erase(word, word + 1 + apart);
        return value;
    }
    return {};
}
