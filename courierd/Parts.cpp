#include "courierd/Parts.h"

#include "courierd/KeychainSync.h"

namespace courierd {

// Each is a `static Result<std::unique_ptr<Part>> open(Context&)`.
std::vector<MakePart> allParts() {
    return {
        KeychainSync::open,
    };
}

}  // namespace courierd
