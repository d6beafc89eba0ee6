#pragma once

#include "vuvidir/Localized.h"

// The daemon has no table of its own: it uses the client library's.
inline std::string copyLocalizedStringForKey(std::string_view key) { return SFLocalizedStringForKey(key); }
