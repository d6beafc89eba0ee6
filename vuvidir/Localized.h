#pragma once

#include <string>
#include <string_view>

// The text of a key in the library's table "Localizable"; the key itself where the table has none.
std::string SFLocalizedStringForKey(std::string_view key);
