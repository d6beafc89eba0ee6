#pragma once

#include <deque>

#include "platform/values/Value.h"

// The one-time codes that have arrived and were not used yet. A code is a dictionary with its message's GUID under
// "guid". Each change is told to the listeners with kCHBListenerCapOneTimeCode. Lives on the main queue.
class IMDOneTimeCodeManager {
public:
    static IMDOneTimeCodeManager& sharedInstance();

    void startTrackingCode(const Value& code);  // what is no dictionary is dropped
    void consumeCodeWithGuid(const std::string& guid);
    void broadcastCodeStatusToClients() const;

private:
    void forget(const std::string& guid);

    std::deque<Dictionary> codes_;  // the oldest first
};
