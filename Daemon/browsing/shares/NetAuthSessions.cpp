/*
 * Keeps a count for each session under a mutex and drops the entry at zero, so a stored count is
 * at least 1.
 */
#include "Daemon/browsing/shares/NetAuthSessions.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "platform/notices/NotificationCenter.h"
#include "vuvidir/Logs.h"

void NetAuthSessions::netAuthSessionRetain(Handle session) {
    const std::lock_guard lock(mutex_);
    ++counts_[session];
}

void NetAuthSessions::netAuthSessionRelease(Handle session) {
    const std::lock_guard lock(mutex_);
    const auto entry = counts_.find(session);
    if (entry == counts_.end()) return browser_log.error("netAuthSessionRelease failed (no such session)");
    if (--entry->second > 0) return;
    counts_.erase(entry);
    // Posted on the main queue and not from here, so observers do not run under the lock and may
    // call back in.
    mainQueue_->async([] { NotificationCenter::current()->post(kBrowsingNetAuthSessionDone); });
}

int NetAuthSessions::netAuthSessionRetainCount(Handle session) const {
    const std::lock_guard lock(mutex_);
    return counts_.contains(session) ? counts_.at(session) : 0;
}
