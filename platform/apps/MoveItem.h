#pragma once

#include "platform/values/Files.h"

// Moves a file or folder into the folder, under its own name or else the next free one, and answers where it lies.
// Nothing is ever replaced, and under its final name the item is whole: to another volume it is copied out of sight
// first. An item that lies in the folder already stays as it is. May take long; on a queue of the program.
Result<Path> moveUnderFreeName(const Path& item, const Path& folder);
// The same, but the item stays too. Symbolic links are copied as links.
Result<Path> copyUnderFreeName(const Path& item, const Path& folder);
