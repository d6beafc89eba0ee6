#pragma once

#include <string>
#include <vector>

// A request for a person carries the hash of the value; the server shows that it knows the value itself by answering
// the hash of the reversed one.
enum class Reversed { no, yes };

// SHA-256 of each lower-cased address or number, in hexadecimal. Leaves out a value that is no text once it is reversed
// by UTF-16 units.
std::vector<std::string> SDVelmarIDEncodeFindPersonSearchArray(const std::vector<std::string>& values,
                                                               Reversed reversed);
