#pragma once

#include "platform/values/Files.h"

// The seconds that an audio or video file plays, by `ffprobe`, which opens nothing else for it. 0 when that is not
// installed, cannot tell, or takes too long. On any queue of a program: it waits through the engine.
double mediaDuration(const Path& file);
