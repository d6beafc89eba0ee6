#pragma once

#include <cstdint>
#include <string_view>

// The flags of a card's test mode: a number, decimal or with 0x. Anything else is 0.
std::uint64_t SFTestFlagsFromString(std::string_view text);
