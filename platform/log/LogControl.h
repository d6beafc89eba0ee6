#pragma once

#include "platform/values/Result.h"

// Changes what the running program logs: "?.*:level=chatty,.*:flags=public". Each rule is for all categories (".*").
//
//   level=chatty|verbose|info|notice|warning|error   the lowest level; behind a leading "?" it is never raised
//   flags=public                                     texts are shown, except those marked "%{private}"
//
// A control that holds anything else is refused whole.
Result<void> LogControl(std::string_view control);
