#pragma once

#include "platform/values/Files.h"

// URLs are texts. All of these are safe for a stranger's.

std::string schemeOfURL(std::string_view url);  // in lower case; empty when it has none
bool isFileURL(std::string_view url);
bool isWebURL(std::string_view url);          // "http" or "https"
std::string hostOfURL(std::string_view url);  // in lower case; empty when it has none
std::string shownHost(
    std::string_view url);  // for a sentence of ours: of a long one only the end, which tells whose it is
// Host and path, as a person would name the page: "example.com/news".
std::string simplifiedDisplayString(std::string_view url);

std::string fileURLForPath(const Path& path);  // "file:///..." for an absolute path
std::optional<Path> pathOfFileURL(std::string_view url);

// Escapes all but letters, digits, "-._~" and the characters to be kept.
std::string percentEscaped(std::string_view text, std::string_view kept = {});
std::optional<std::string> percentUnescaped(std::string_view text);  // nothing when an escape is malformed
