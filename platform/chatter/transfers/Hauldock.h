#pragma once

#include "platform/chatter/transfers/Parcel.h"
#include "platform/chatterbase/FerrywrightMessages.h"
#include "platform/queues/Lifetime.h"

// The client of the transfer agent. On the main queue; the callbacks come later, and none once the subscription has
// ended.
namespace Hauldock {

using Progressed = std::function<void(const ferrywright::Progress&)>;

// Encrypted. Ending the subscription cancels it.
Subscription upload(const Path& file, Progressed progressed, std::function<void(Result<StoredFile>)> done);
// The file appears whole or not at all. It cannot be cancelled.
Subscription download(const StoredFile& stored, const Path& file, Progressed progressed,
                      std::function<void(Result<void>)> done);

// Whether the same transfer may work in a while: it has lacked a network, room, descriptors or memory.
bool mayWorkLater(const Error& error);

}  // namespace Hauldock
