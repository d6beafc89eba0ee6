#pragma once

#include "messaging/parleyd/Request.h"
#include "platform/chatter/IMDChat.h"

// Reports the newest messages of a conversation as junk.
void markAsSpam(Request&, const std::vector<std::string>& ids, ChatStyle style,
                const std::vector<std::string>& services, const std::string& chatGUID,
                const std::optional<std::string>& queryID, bool autoReport);
