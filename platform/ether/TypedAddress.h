#pragma once

#include <string>

namespace ether {

// As plainAddress() spells one that somebody has typed in that country ("US"), where a phone number may lack the
// country's code.
std::string addressFromTyped(std::string_view typed, std::string_view country);

}  // namespace ether
