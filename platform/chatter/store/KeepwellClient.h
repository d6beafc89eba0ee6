#pragma once

#include "platform/chatter/IMItem.h"
#include "platform/kondu/Connection.h"

// The store through Keepwell, for a program that holds a database entitlement. Each call waits through the engine. For
// one queue.
class KeepwellClient {
public:
    KeepwellClient();

    Result<std::int64_t> greatestRow();
    Result<std::vector<IMItem>> messagesBetweenRows(std::int64_t first, std::int64_t last);  // first < row <= last

private:
    Result<Dictionary> ask(const Dictionary& request);

    const std::shared_ptr<kondu::Connection> connection_;
};
