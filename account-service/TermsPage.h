#pragma once

#include "platform/values/Value.h"

// The page with the terms that a request's body names, in their order. Nothing when it names none, one that there is
// not, or another format than ours.
std::optional<std::string> termsPageFor(const Dictionary& request);
