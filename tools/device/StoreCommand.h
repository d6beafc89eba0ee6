/*
 * Declares the command that prints the dynamic store, whole or one key.
 */
#pragma once

#include "tools/device/Command.h"

Result<void> storeCommand(const Path& folder, Arguments arguments);
