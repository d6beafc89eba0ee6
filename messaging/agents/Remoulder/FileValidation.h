#pragma once

#include "platform/sandbox/SandboxFolders.h"

// Whether the file's first bytes fit its declared type, and a text is UTF-8; else POSIX 94. A type that has no telling
// first bytes fits every file.
Result<void> validateContent(const OpenFile& file, std::string_view type);
