#pragma once

#include <optional>
#include <string>
#include <string_view>

// The international number, in digits alone. A number without a country code is taken to be from the given country
// ("US"), or from the device's. Nothing for a text that is no phone number.
std::optional<std::string> SDCanonicalizePhoneNumber(std::string_view number, std::string_view country);
std::optional<std::string> SDCanonicalizePhoneNumber(std::string_view number);
std::string activeCountryCode();

bool SFStringContainsOnlyPhoneNumberCharacters(std::string_view text);
// As people of that country, or of the device's, write it. A text that is no phone number stays as it is.
std::string SFLocalizePhoneNumber(std::string_view number, std::string_view country = activeCountryCode());
