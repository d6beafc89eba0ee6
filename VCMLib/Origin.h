#pragma once

#include "common/Checks.h"

// For the .cpp files of this folder.
constexpr vcm::Origin origin = vcm::frontOrigin;
