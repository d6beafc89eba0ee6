#pragma once

#include <cstdio>
#include <string>
#include <string_view>

// In a terminal, what doesn't fit into a line goes on in rows that begin with "|", so that nobody's text makes a
// row that looks like one of ours.
void writeInRows(std::string_view text, std::FILE* output);

std::string inRows(std::string_view text, std::size_t columns);
std::size_t terminalColumns(std::FILE* output);  // 0: it is no terminal
