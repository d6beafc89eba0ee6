#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Texts are UTF-8. Nothing here follows the locale.

bool isUtf8(std::string_view text);
std::u32string toCodePoints(std::string_view text);  // what is not UTF-8 becomes U+FFFD
std::string toUtf8(std::u32string_view codePoints);
std::u16string toUtf16(std::string_view text);
std::string toUtf8(std::u16string_view units);  // a lone surrogate becomes U+FFFD

std::string lowerAscii(std::string_view text);
std::string upperAscii(std::string_view text);
bool equalIgnoringCase(std::string_view a, std::string_view b);  // ASCII letters only

std::string_view trimmed(std::string_view text);                        // without blanks, tabs and line ends around it
std::vector<std::string> split(std::string_view text, char separator);  // keeps empty pieces
std::string join(const std::vector<std::string>& pieces, std::string_view separator);

// A name in a command that somebody is to type: in quotes if it has blanks and the like.
std::string quotedForShell(const std::string& name);

// For a stranger's text on a terminal or in a log line: control characters become blanks.
std::string withoutControlCharacters(std::string_view text);
// For a stranger's name or title in a sentence of ours: the same, and cut after 40 letters.
std::string shownTitle(std::string_view text);

// The number that the whole text spells; nothing when it spells none or one that does not fit.
template <class T>
std::optional<T> parseNumber(std::string_view text) {
    T number{};
    const auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (problem != std::errc{} || end != text.data() + text.size()) return {};
    return number;
}
