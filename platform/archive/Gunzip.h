#pragma once

#include "platform/archive/ArchiveEntry.h"

// The input without its gzip, or as it is if it has none. Unlike libarchive's filter this tests the checksum, unwraps
// one layer only, and lets its caller count and stop what comes out.
ArchiveInput gunzipped(ArchiveInput input);
