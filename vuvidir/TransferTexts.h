#pragma once

#include <optional>
#include <string>
#include <string_view>

// The sentences about a received transfer, a part of the table "Localizable". Their keys are put together:
//
//     TRANSFER_FROM  _DEVICE | _PERSON  [_<kind of item> [_PLURAL]]  [_<state>]  _TEXT
//
// The first argument of each is the sender's name.
std::optional<std::string> transferTextForKey(std::string_view key);
