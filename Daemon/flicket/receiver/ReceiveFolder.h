#pragma once

#include "platform/values/Files.h"

// Where a transfer's items lie until a handler takes them: Downloads/com.velmar.Flicket/<session>/Files.
// For any queue of the program.

std::optional<Path> makeDestinationDirectory(const std::string& sessionID);  // a failure is logged
void removeDestinationDirectory(const Path& folder);                         // with the session's folder above it

// Moves the items into the folder, and answers their new URLs. One that cannot be moved stays where it is.
// May take long.
Array moveReceivedItems(Array urls, const Path& folder);
