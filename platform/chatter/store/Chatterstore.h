#pragma once

#include "platform/chatter/store/DeferredLetters.h"
#include "platform/chatter/store/IMDAttachmentStore.h"
#include "platform/chatter/store/IMDChatStore.h"
#include "platform/chatter/store/IMDMessageStore.h"
#include "platform/chatter/store/StoreFile.h"

// One file of messages, and the only way to it: nobody else writes SQL. docs/inside/messaging-daemon.md has the schema.
// For one queue.
struct Chatterstore {
    explicit Chatterstore(const Device& device);  // the device's own
    Chatterstore(const Device& device, Path path);

    StoreFile file;
    IMDAttachmentStore attachments;
    IMDChatStore chats{file};
    IMDMessageStore messages{file, chats, attachments};
    DeferredLetters deferred{file};
};
