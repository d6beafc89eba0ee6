#pragma once

#include "platform/plinthos/Screen.h"

// A screen in words, from the top down, without what is hidden.
namespace screen {

// For each page a heading, its texts, and its buttons on one line. Safe for a terminal.
std::vector<std::string> linesOf(const Screen& screen);

// For each page a dictionary: "layer", "name", "owner", "page", "covered", "statusBarHidden", "awakeReasons", "texts",
// "buttons", and all "elements" in reading order, each with "kind", "outlets" and its properties.
Array pagesOf(const Screen& screen);

// Whether a page has this identifier, or shows a text that holds this one.
bool shows(const Screen& screen, std::string_view text);

}  // namespace screen
