#pragma once

#include <string>
#include <string_view>
#include <vector>

// The text of a key in the library's table "Localizable"; the key itself where the table has none.
std::string SFLocalizedStringForKey(std::string_view key);

// Puts the arguments in the places "%@", in order, or "%2$@", by position. They are never read as formats themselves;
// a place without an argument stays empty.
std::string SFLocalizedFormat(std::string_view format, const std::vector<std::string>& arguments);
