#pragma once

#include "tools/air/things/Thing.h"

namespace things {

Made makeEarbuds(Body& body, Arguments& options);     // two buds that name each other, and their case
Made makeHeadphones(Body& body, Arguments& options);  // with one battery

}  // namespace things
