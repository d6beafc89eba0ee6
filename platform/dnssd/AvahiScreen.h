#pragma once

#include <atomic>
#include <memory>

struct AvahiPoll;

// Avahi follows alias (CNAME) records without end when they form a loop, so one packet from anybody would crash the
// program. Services need no aliases: this is the given loop, but responses that hold one never reach Avahi.
// It must outlive the server that runs on it.
//
// Packets also wait for whoever waits for the loop's lock, which the loop would else take again at once: where a
// thousand services are announced that goes on for seconds.
std::shared_ptr<const AvahiPoll> withoutAliasRecords(const AvahiPoll& loop, const std::atomic<int>& waitingForLock);
