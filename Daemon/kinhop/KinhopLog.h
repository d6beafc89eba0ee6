#pragma once

#include <functional>

#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

// What the log lines and state texts of hand-over and the hotspot are made with.
namespace kinhop {

inline const char* yesOrNo(bool flag) { return flag ? "YES" : "NO"; }

inline std::string commaSeparated(const std::vector<Uuid>& identifiers) {
    std::vector<std::string> texts;
    for (const Uuid& identifier : identifiers) texts.push_back(identifier.text());
    return join(texts, ", ");
}

// `show` is a member or a function that gives an element's text.
template <class Collection, class Show>
std::string listOf(const Collection& collection, Show show) {
    std::vector<std::string> texts;
    for (const auto& element : collection) texts.push_back(std::invoke(show, element));
    return SFCompactStringFromCollection(texts);
}

}  // namespace kinhop
