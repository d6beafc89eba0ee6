#pragma once

#include <string>
#include <string_view>

// The name to try when this one is taken: "a.tar.gz", "a 2.tar.gz", "a 3.tar.gz". Where the number would make it too
// long for a file system, the stem is shortened.
std::string nextFileName(std::string_view name);
