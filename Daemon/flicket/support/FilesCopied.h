#pragma once

#include "platform/values/Value.h"

// Copies the count of copied files, so that it never points past the last of the destination's files.
void storeFilesCopied(Dictionary& destination, const Dictionary& source);
