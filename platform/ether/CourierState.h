#pragma once

namespace ether {

// A notify name whose state is 1 while courierd has a reason to run, posted at each change. A program that only wants
// to hear from courierd connects while it is, and so never starts it.
inline constexpr const char* courierStaysName = "com.velmar.courier.stays";

}  // namespace ether
