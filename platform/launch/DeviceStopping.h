#pragma once

// A notify name that is never posted. Its state is 1 from `device stop` on, and is set before any program is told that
// its termination is imminent: so that one can tell the device's end from its own.
inline constexpr const char* deviceStoppingName = "com.velmar.device.stopping";
