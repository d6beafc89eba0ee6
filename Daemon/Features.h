#pragma once

#include "Daemon/core/CoreRegistry.h"

// The features that conveyd is built with: one function for each folder.
std::vector<AddRows> allFeatures();
