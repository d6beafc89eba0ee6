#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Value.h"

// For state that lies in a file of the device, and whose writers post a notify name.

// Posts the name, unless there is nobody to tell: off the queues, or in a program without a line to the launcher.
void announce(std::string_view notifyName);

// Reads the value at each post. The handler comes on the queue whenever it differs from the one before.
Subscription observeAnnounced(std::string_view notifyName, std::shared_ptr<Queue> queue, std::function<Value()> read,
                              Task changed);
