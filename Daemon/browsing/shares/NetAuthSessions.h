#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include "platform/queues/Program.h"

// Counts the users of network-auth sessions, and posts kBrowsingNetAuthSessionDone when the last of one has gone. One
// in the program; for any thread.
class NetAuthSessions {
public:
    using Handle = std::uint64_t;

    void netAuthSessionRetain(Handle session);
    void netAuthSessionRelease(Handle session);
    int netAuthSessionRetainCount(Handle session) const;

private:
    const std::shared_ptr<Queue> mainQueue_ = Program::current().mainQueue;
    mutable std::mutex mutex_;
    std::map<Handle, int> counts_;
};
