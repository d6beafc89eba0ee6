#pragma once

#include "platform/values/Files.h"

// What the head of a movie of the MPEG-4 family tells. Safe for any file.
struct MovieHeader {
    bool hasHEVC = false;
    double seconds = 0;  // 0: not known

    static MovieHeader of(const Path& movie);
};
