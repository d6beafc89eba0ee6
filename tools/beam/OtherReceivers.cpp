#include "tools/beam/OtherReceivers.h"

#include <fcntl.h>
#include <sys/file.h>

#include "platform/queues/Device.h"

// Each holds a shared lock on one file.
OtherReceivers::OtherReceivers()
    : presence_(openFile(Device::current().runFolder() / "beam-receive.lock", O_RDWR | O_CREAT).valueOr({})) {
    TEMP_FAILURE_RETRY(flock(presence_.get(), LOCK_SH));  // exclusive ones last but a moment
}

bool OtherReceivers::remainWithoutUs() {
    // The kernel gives up the shared lock first, whether or not it then grants the exclusive one.
    const bool othersHoldIt = flock(presence_.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    flock(presence_.get(), LOCK_UN);
    return othersHoldIt;
}
