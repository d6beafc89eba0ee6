#pragma once

#include "platform/values/Files.h"

// Knows whether another `beam receive` runs on this device, also after one was killed. Each counts for as long as it
// has this object.
class OtherReceivers {
public:
    OtherReceivers();

    // From now on this one no longer counts. Of several that leave at once, the last is told that nobody remains.
    bool remainWithoutUs();

private:
    const Descriptor presence_;
};
