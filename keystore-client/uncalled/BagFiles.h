#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/values/Files.h"

// The file of a saved bag, which only the user can read. Saving refuses a symbolic link, and leaves the old file as it
// was when it fails.
bool _vkx_save_file(const Path& path, ByteView data);
bool _vkx_load_file(const Path& path, SecureBytes* data);
