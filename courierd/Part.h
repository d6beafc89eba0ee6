#pragma once

#include "courierd/Peers.h"
#include "platform/ether/Storage.h"
#include "platform/log/Log.h"

namespace courierd {

inline constexpr Log courierLog{"courier"};

// What the parts share. It outlives them.
struct Context {
    const std::shared_ptr<Queue> queue;  // the main queue
    Device& device;
    ether::Storage& storage;  // in Library/Courier
    Peers& peers;
    const Task reconsider;  // to be called when a part's isNeeded() may have changed
};

// One job of courierd: as a rule a Kondu service for the device's programs, named in the manifest, and an
// ether::Client for its service in etherd. Made at the start, from its row in Parts.cpp; lives on the main queue.
class Part {
public:
    virtual ~Part() = default;

    // With an account or a pairing courierd stays in any case.
    virtual bool isNeeded() const = 0;

    // The account or its identifier is another. One that changed while courierd was dead is not told: a part that
    // stores things of an account stores its name too, and looks at its start.
    virtual void accountChanged() {}
    virtual void phoneNumberChanged() {}
    virtual void peersChanged() {}  // also when only `online` has
};

using MakePart = Result<std::unique_ptr<Part>> (*)(Context&);

}  // namespace courierd
