#pragma once

#include "platform/values/Files.h"

// Where a transfer's items lie until a handler takes them: Downloads/com.velmar.Flicket/<session>/Files.
// For any queue of the program.

std::optional<Path> makeDestinationDirectory(const std::string& sessionID);  // a failure is logged
void removeDestinationDirectory(const Path& folder);                         // with the session's folder above it

// Moves the item into the folder under its own name or the next free one, and answers where it lies then: where it
// was, if it cannot be moved.
Path moveToFreeName(const Path& item, const Path& folder);
