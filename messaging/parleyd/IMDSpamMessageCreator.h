#pragma once

#include "platform/chatter/IMItem.h"

// Builds one report of junk, within its limits.
struct IMDSpamMessageCreator {
    std::string lastAddressedHandle, groupID;
    std::size_t maxMessageLength = 0;  // in characters
    std::size_t maxMessagesToReport = 0;
    bool isAutoReport = false, onlyReportForQuilletService = true, notifyInternalSecurity = false;

    // Of messages that come oldest first: an entry under its GUID for each of the newest that others have sent.
    Dictionary reportFor(const std::vector<IMItem>& messages) const;
};
