#pragma once

#include "platform/values/Files.h"

// Where a transfer's items lie until a handler takes them: Downloads/com.velmar.Flicket/<session>/Files.
// For any queue of the program.

inline constexpr std::string_view kReceiveFolderName = "Files";

std::optional<Path> makeDestinationDirectory(const std::string& sessionID);  // a failure is logged
void removeDestinationDirectory(const Path& folder);                         // with the session's folder above it
void removeTransfersFolderIfEmpty(const Path& base);                         // on the main queue, where it is made

// The user has accepted the transfer and all its items lie in the folder. From now on they may be moved, but neither a
// clean-up nor a start of the daemon deletes them.
Result<void> markAcceptedAndWhole(const Path& folder);
bool isAcceptedAndWhole(const Path& folder);

// Moves the items into the folder, and answers their new URLs. One that cannot be moved stays where it is.
// May take long.
Array moveReceivedItems(Array urls, const Path& folder);
