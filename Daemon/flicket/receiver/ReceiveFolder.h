#pragma once

#include "platform/queues/Time.h"
#include "platform/values/Files.h"

// Where a transfer's items lie until a handler takes them: Downloads/com.velmar.Flicket/<session>/Files.
// For any queue of the program.

inline constexpr std::string_view kReceiveFolderName = "Files";

// Does work of this kind one after the other, away from the main queue: the volume's server may never answer.
void withReceiveFolders(Task work);

std::optional<Path> makeDestinationDirectory(const std::string& sessionID);  // a failure is logged
void removeDestinationDirectory(const Path& folder);                         // with the session's folder above it

// The same for a transfer that has come another way, whose identifier is one path component. Until its folder is
// removed the daemon holds a lock on it: another device may receive into the same Downloads, and at its start clears
// away what nobody holds.
Result<Path> makeReceiveFolder(const std::string& identifier);
// The folder above it, also when Downloads has been another since.
std::optional<Path> heldTransferFolder(std::string_view identifier);
void holdTransferFolder(const Path& transferFolder, Descriptor lock);  // of an earlier run, to finish it
Result<void> removeTransferFolder(const Path& transferFolder);
// The same for a folder in which a sender may have put very many files: it loses its name at once, and the rest is done
// in the background. What still writes there is ended first, and dies on the main queue when all is gone. For that
// queue.
void discardTransferFolder(const Path& transferFolder, Task endWriting = {});
Result<Descriptor> lockTransferFolder(const Path& transferFolder);  // fails when a running daemon holds it
void removeBaseIfEmpty(const Path& base);  // of all transfer folders; among the other work with them

// The user has accepted the transfer and all its items lie in the folder. From now on they may be moved, but neither a
// clean-up nor a start of the daemon deletes them.
Result<void> markAcceptedAndWhole(const Path& folder);
bool isAcceptedAndWhole(const Path& folder);
void markAsDone(const Path& folder);  // nothing is left to be done with the items, and the folder may go

// Moves the items into the folder, and answers their new URLs. One that cannot be moved stays where it is.
// May take long.
Array moveReceivedItems(Array urls, const Path& folder);
