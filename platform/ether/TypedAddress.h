#pragma once

#include "platform/values/Result.h"

namespace ether {

// As plainAddress() spells one that somebody has typed in that country ("US"), where a phone number may lack the
// country's code.
std::string addressFromTyped(std::string_view typed, std::string_view country);

// The same for one that names an account, or with which one is reached: any other text, such as "you", could pass for
// somebody else. A number begins with "+" and its country's code.
Result<std::string> accountAddress(std::string_view typed);

}  // namespace ether
