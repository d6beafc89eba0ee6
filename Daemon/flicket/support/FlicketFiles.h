#pragma once

#include "platform/urls/Urls.h"

// The file-system helpers of beaming. For any queue of the program.

// Whether the text is one path component, other than "." and "..".
bool isPlainName(std::string_view name);

// The folder in Downloads in which each incoming transfer has one of its own.
std::optional<Path> persistedTransfersBaseURL();

// A new, empty folder on the volume of the given one: it lies in a hidden parent of its own inside that folder.
// SDCleanupUniqueTemporaryFolder removes both.
inline constexpr std::string_view kUniqueTemporaryFolderPrefix = ".temporary-";  // of the parent
Result<Path> SDUniqueTemporaryFolder(const Path& destination);

// The name to try when this one is taken: "Photo.jpg", "Photo 2.jpg", "Photo 3.jpg".
std::string SDGenerateUniqueFileName(std::string_view name);

// Keeps a name for an item that is on its way: empty, and marked. POSIX 17 when the name is taken.
enum class PlaceholderKind { file, folder };
Result<void> createPlaceholder(const Path& path, PlaceholderKind kind);

// The mark is an extended attribute, so it goes when something replaces the placeholder. A failure is only logged.
void setFileIncomplete(const Path& path);
bool isFileIncomplete(const Path& path);

std::optional<Path> flicketCacheFolder();
