#pragma once

#include "platform/values/Files.h"
#include "platform/values/Value.h"

// For a calendar or contact file that is sent alone: replaces the description and the icon in a send's properties by
// what the receiver's question should show. Any other file changes nothing.
void generatePreviewForFileURL(const Path& file, std::string_view clientBundleID, Dictionary& properties);
