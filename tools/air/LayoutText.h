#pragma once

#include "platform/ether/Layout.h"

// A line for each device, by name, in columns: name, class, whether it runs, and what there is to say of it.
std::vector<std::string> describeLayout(const ether::Layout& layout);
