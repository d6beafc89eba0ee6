#pragma once

#include <string>
#include <string_view>
#include <vector>

// A line with somebody else's text as rows of that many columns, by default those of the terminal on the standard
// output; whole elsewhere. All but the first are indented, so that no text makes a line that looks like one of ours.
std::vector<std::string> rowsOf(std::string_view line, std::size_t columns);
std::vector<std::string> rowsOf(std::string_view line);
