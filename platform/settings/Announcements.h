#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// For state that lies in a file of the device, and whose writers post a notify name.

// Posts the name, unless there is nobody to tell: off the queues, or in a program without a line to the launcher.
void announce(std::string_view notifyName);

// The handler comes on the queue at each post, and once at the start for a post that came before.
Subscription observeAnnouncements(std::string_view notifyName, const std::shared_ptr<Queue>& queue,
                                  Task mayHaveChanged);

// Reads the value at each post. The handler comes on the queue whenever it differs from the one before.
template <class Read>
Subscription observeAnnounced(std::string_view notifyName, const std::shared_ptr<Queue>& queue, Read read,
                              Task changed) {
    auto look = [last = read(), read, changed = std::move(changed)]() mutable {
        if (auto now = read(); std::exchange(last, now) != now) changed();
    };
    return observeAnnouncements(notifyName, queue, std::move(look));
}
