#pragma once

#include "platform/values/Value.h"

struct SDFlicketClientDelegate;

// Sends to the people and groups of a class, in place of a client's own requests. Found in the Program; without it a
// send to such a node fails. For the main queue.
struct LessonetSender {
    virtual ~LessonetSender() = default;
    // Reports the events of the send to the delegate, with no client.
    virtual void startSendingItems(Array items, Dictionary properties, std::string personID, std::string clientBundleID,
                                   std::weak_ptr<SDFlicketClientDelegate> delegate) = 0;
    virtual void cancelSendingItemsToPersonWithID(const std::string& personID, const std::string& sessionID,
                                                  const std::string& clientBundleID) = 0;
};
