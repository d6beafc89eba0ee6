#pragma once

#include "platform/values/Files.h"

namespace kondu {
struct Peer;
}

// Whether the file can be read, and the client's sandbox would let the client read it.
bool isReadable(const Path& file, const kondu::Peer& client);
bool isDirectory(const Path& path);  // a link to a folder is none

// The deepest folder that contains all of them; nothing when there are none.
std::optional<Path> copyCommonParent(std::span<const Path> files);
// "./folder/name", as in an archive; "./name" for a file that does not lie in the base.
std::string createRelativePath(const Path& file, const Path& base);
std::optional<std::string> createPosixPathFromURL(std::string_view fileURL);  // of "file:///..." or a bare path
std::optional<std::string> copyLocalizedFileName(const Path& file);           // nothing when there is no such file
// From the path alone: the volume's server may never answer.
std::optional<std::string> SDVolumeNameForMountPoint(const Path& mountPoint);

// The daemon's folders, made when they are missing, except for Downloads that the user has chosen. A failure is logged.
// For any queue of the program.
std::optional<Path> copyDownloadsURL();
std::optional<Path> cachedDataURL();
enum class UserFolder { temporary, cache };
std::optional<Path> copyUserFolder(UserFolder kind);
Path SDSharingLibraryFolderPath();  // answered even if it could not be made

Result<void> removeObjectAtURL(const Path& path);                // a folder with all in it; links are not followed
Result<void> moveObjectAtURL(const Path& from, const Path& to);  // replaces what rename() replaces
// Removes the item, and then its folder unless something else lies in it.
void SDCleanupUniqueTemporaryFolder(const Path& item);
