#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The choice that the word is a slip for, if one is close enough.
std::optional<std::string> didYouMean(std::string_view word, const std::vector<std::string>& choices);
