#pragma once

#include "courierd/Part.h"

namespace courierd {

std::vector<MakePart> allParts();  // in the order in which they start

}  // namespace courierd
