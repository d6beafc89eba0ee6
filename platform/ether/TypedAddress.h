#pragma once

#include "platform/values/Result.h"

namespace ether {

// As plainAddress() spells one that somebody has typed in that country ("US"), where a phone number may lack the
// country's code.
std::string addressFromTyped(std::string_view typed, std::string_view country);

// The same, but fails for any text that is no e-mail address, nor a number in that country. Without a country a number
// needs its country's code.
Result<std::string> accountAddress(std::string_view typed, std::string_view country);

}  // namespace ether
