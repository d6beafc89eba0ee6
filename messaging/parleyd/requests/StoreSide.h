#pragma once

#include "messaging/parleyd/requests/Requests.h"
#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"

// What the requests that work on the store have in common.

inline constexpr Log history_log{"History"};

std::string listed(const Texts& texts);  // for the log

// The message as it is stored afterwards; nothing when there is none, or the store has failed.
std::optional<IMItem> changeMessage(Request& request, const std::string& guid,
                                    const std::function<void(IMItem&)>& change);

void tellOfUpdatedMessage(const Request& request, const IMItem& message);
void tellOfUpdatedMessages(const Request& request, const std::string& accountID, const std::optional<IMDChat>& chat,
                           const std::vector<IMItem>& messages);

// Through a session of SMS for that service, and of Quillet for any other.
void sendDeleteCommand(const Request& request, const std::string& service, const Dictionary& command,
                       const std::string& chatGUID);
void IMFennamoorMessageDeleteLog();
