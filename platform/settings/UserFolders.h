#pragma once

#include "platform/values/Files.h"

// Where the user of the running program's device keeps files. The folders may not exist.

Path downloadsFolder();
inline constexpr std::string_view transfersFolderName = "com.velmar.Flicket";  // in it, for what is on its way

// The folder that the cloud drive keeps in step: the preference "NimbrelDriveFolder". Nothing while the drive is off.
std::optional<Path> nimbrelDriveFolder();
