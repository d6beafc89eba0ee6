#pragma once

#include <cstdint>
#include <optional>

#include "platform/values/Date.h"

namespace glimvar {

// All on which it hangs what an engine does next.
struct Circumstances {
    enum class Poll : std::uint8_t { none, afterDeeds, first };

    Date now;

    Poll poll = Poll::none;
    bool hasUnqueuedDeed = false;   // somebody waits for its answer
    std::optional<Date> deedDueAt;  // the queue's next
    bool hasDownload = false, mayDownload = false, hasDownloadSetAside = false;

    bool mayWork = true;
    bool needsUser = false;       // for room on the disk, or for his password
    std::optional<Date> retryAt;  // after a failure
};

struct Step {
    enum class Kind : std::uint8_t { rest, poll, deed, download, wait };

    Kind kind = Kind::rest;
    std::optional<Date> until;  // when it waits: now, if no clock decides but the network alone

    bool operator==(const Step&) const = default;
};

// The changes come first, then the deeds in their order, then downloads.
Step nextStep(const Circumstances& at);

}  // namespace glimvar
