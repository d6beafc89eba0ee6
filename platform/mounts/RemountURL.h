#pragma once

#include <string>
#include <string_view>

// The URL by which a volume of that file system and source would be mounted again: "cifs" and "//attic/music" give
// "smb://attic/music". Empty for a volume that lies on no server.
std::string remountURL(std::string_view fileSystem, std::string_view source);
