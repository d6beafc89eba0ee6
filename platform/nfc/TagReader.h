#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

// The device's reader of NFC tags. A tag holds one text, which any program may read or claim.
namespace nfc {

// A reading session, for as long as the subscription is held. The handler comes on the queue.
Subscription readTags(std::shared_ptr<Queue> queue, std::function<void(const std::string& text)> tagRead);

// Hands a tag to the sessions that are reading now; without one nothing happens. Waits until it is on its way.
Result<void> holdTagToReader(std::string text);

}  // namespace nfc
