#pragma once

#include "platform/chatter/store/Chatterstore.h"

// Takes what is old out of a device's real store while the daemon goes on writing to it: in short transactions, with a
// pause after each. For one queue, on which it waits through the engine.
class IMDMessageAutomaticHistoryDeletion {
public:
    explicit IMDMessageAutomaticHistoryDeletion(const Device& device);

    Result<void> deleteMessagesAndAttachmentsAfterDays(std::int64_t days);  // spares what is unsent, or has no date
    Result<void> cleanUpOrphanAttachments();  // files under Store/SMS that are a day old and belong to no message
    Result<void> cleanDatabase();             // gives free pages back, and truncates the write-ahead log

private:
    const Device& device_;
    Chatterstore store_;
};
