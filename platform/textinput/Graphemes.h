#pragma once

#include <string_view>

// What a backspace leaves: the text up to the start of the last character as a reader sees it.
std::string_view withoutLastGrapheme(std::string_view text);
