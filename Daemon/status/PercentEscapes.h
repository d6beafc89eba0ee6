#pragma once

#include <optional>
#include <string>
#include <string_view>

// Escapes all but letters, digits, "-._~" and the characters to be kept.
std::string percentEscaped(std::string_view text, std::string_view kept = {});
std::optional<std::string> percentUnescaped(std::string_view text);  // nothing when an escape is malformed
