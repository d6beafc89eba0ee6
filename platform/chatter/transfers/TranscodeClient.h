#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

// The client of the transcoder agent. On the main queue; the callback comes later, and not once the subscription has
// ended.
namespace transcodeClient {

// Answers the file itself where there was nothing to do; else one in the temporary directory, for the caller to remove.
Subscription shrink(const Path& file, const std::string& type, std::int64_t sizeMax, std::int64_t dimensionMax,
                    std::function<void(Result<Path>)> done);
Subscription validate(const Path& file, const std::string& type, std::function<void(Result<void>)> done);
Subscription makePreview(const Path& file, const Path& preview, std::function<void(Result<void>)> done);

}  // namespace transcodeClient
