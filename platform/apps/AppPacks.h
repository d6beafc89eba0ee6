#pragma once

#include "platform/values/Files.h"

// Apps that a developer installs from a file. On a queue of a program.

bool isPreparedForDevelopment();  // the device's folder has Devkit/Settings

// Keeps a copy in Library/Apps/Installed; nothing is unpacked or run. Refuses what is no zip archive. May take long.
Result<void> installDeveloperAppPack(const Path& file);
