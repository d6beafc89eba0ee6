#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>

// The labels of DNS domain names as browsing spells them: "My\032Office.example.com.".

// Reads the first label with its escapes and answers the text after it. Nothing when the label is empty, or too long
// and therefore cut.
std::optional<std::string_view> GetNextLabel(std::string_view text, std::string& label);

std::uint8_t CountLabels(std::string_view domain);  // its last character is taken for the closing dot

// Fewer labels first, then by the alphabet without regard to case.
std::weak_ordering DomainComparatorFunction(std::string_view a, std::string_view b);
