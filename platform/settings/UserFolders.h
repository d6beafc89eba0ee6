#pragma once

#include "platform/values/Files.h"

// Where the user of the running program's device keeps files. The folders may not exist.

Path downloadsFolder();
// Made if it is the device's own. A chosen one may lie on a volume that is away: what was put below its mount point
// would vanish as soon as it is back.
Result<Path> usableDownloadsFolder();
inline constexpr std::string_view transfersFolderName = "com.velmar.Flicket";  // in it, for what is on its way

// The folder that the cloud drive keeps in step: the preference "NimbrelDriveFolder". Nothing while the drive is off.
std::optional<Path> nimbrelDriveFolder();
