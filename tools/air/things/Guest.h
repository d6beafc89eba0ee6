#pragma once

#include "tools/air/things/Thing.h"

namespace things {

// Somebody's phone that asks those around it for the password of a Wi-Fi network.
Made makeGuest(Body& body, Arguments& options);

}  // namespace things
