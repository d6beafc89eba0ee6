#pragma once

#include <string_view>

namespace ether {

// A notify name whose state is 1 while courierd has a reason to run, posted at each change. A program that only wants
// to hear from courierd connects while it is, and so never starts it.
inline constexpr const char* courierStaysName = "com.velmar.courier.stays";

// In the dynamic store once the neighbourhood knows of this device, or was found to be out of reach: true, or in words
// why it has refused the device.
inline constexpr std::string_view introducedKey = "com.velmar.courier.introduced";

}  // namespace ether
