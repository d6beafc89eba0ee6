#pragma once

#include "tools/device/Command.h"

// `device ui`: looking at the screen, and what a finger and a keyboard do.
Result<void> uiLookCommand(const Path& folder, Arguments arguments);
Result<void> uiPictureCommand(const Path& folder, Arguments arguments);
Result<void> uiTapCommand(const Path& folder, Arguments arguments);
Result<void> uiTypeCommand(const Path& folder, Arguments arguments);
Result<void> uiKeyCommand(const Path& folder, Arguments arguments);
Result<void> uiScanCommand(const Path& folder, Arguments arguments);
Result<void> uiDragCommand(const Path& folder, Arguments arguments);
Result<void> uiDropCommand(const Path& folder, Arguments arguments);
Result<void> uiHomeCommand(const Path& folder, Arguments arguments);
Result<void> uiSideButtonCommand(const Path& folder, Arguments arguments);
Result<void> uiTouchCommand(const Path& folder, Arguments arguments);
