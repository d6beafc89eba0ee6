#include "courierd/Parts.h"

#include "courierd/KeychainSync.h"
#include "courierd/Messages.h"
#include "courierd/Pushes.h"
#include "courierd/pairing/PairingPart.h"

namespace courierd {

// Each is a `static Result<std::unique_ptr<Part>> open(Context&)`.
std::vector<MakePart> allParts() {
    return {
        KeychainSync::open,
        PairingPart::open,
        Messages::open,
        Pushes::open,
    };
}

}  // namespace courierd
