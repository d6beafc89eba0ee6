#pragma once

#include "messaging/parleyd/Request.h"
#include "messaging/parleyd/nimbase/NimbaseEngine.h"

// What a settings screen does: switches "messages in the cloud" on and off, and asks beforehand whether the account has
// room. The answers go to all listeners for accounts. Lives on the main queue.
class NimbaseSwitch {
public:
    NimbaseSwitch(IMDaemonProtocol& daemon, NimbaseEngine& engine) : daemon_(daemon), engine_(engine) {}

    void setNimbaseEnabled(Request&, bool enabled);
    void performAdditionalStorageRequiredCheck(Request&);

private:
    void enable();
    void exitRecordFetched(std::uint64_t attempt, std::optional<Date> date, const Error& error);
    void finishEnabling(std::uint64_t attempt, const char* step, const Error& error);
    void disable();
    void didAttemptToSetEnabledTo(bool enabled, bool result);

    void answerStorageCheck(const NimbaseEngine::Quota& quota);

    IMDaemonProtocol& daemon_;
    NimbaseEngine& engine_;
    std::uint64_t disablings_ = 0;  // an attempt to enable bears the number at its start, and is overtaken by the next
};
