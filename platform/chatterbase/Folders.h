#pragma once

#include "platform/queues/Device.h"

// Where messaging keeps files, in the device's folder. These may not exist yet.

inline Path smsFolder(const Device& device) { return device.folder / "Store/SMS"; }
inline Path messagesCacheFolder(const Device& device) { return device.folder / "Store/Caches/com.velmar.Textery"; }
inline Path temporaryDirectory(const Device& device) { return device.folder / "Temporary"; }  // never the machine's
