#pragma once

#include "messaging/parleyd/Request.h"
#include "platform/chatter/IMDChat.h"

// Reports the newest messages of a conversation as junk, and blocks a group. Answers null if the store fails: then it
// is to be done again.
void markAsSpam(Request&, const std::vector<std::string>& ids, ChatStyle style,
                const std::vector<std::string>& services, const std::string& chatGUID,
                const std::optional<std::string>& queryID, bool autoReport);
