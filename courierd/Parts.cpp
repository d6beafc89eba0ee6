#include "courierd/Parts.h"

namespace courierd {

// Each is a `static Result<std::unique_ptr<Part>> open(Context&)`.
std::vector<MakePart> allParts() {
    return {
        // one row for each part
    };
}

}  // namespace courierd
