#pragma once

#include "platform/chatter/ChatNews.h"
#include "platform/chatter/store/IMDAttachmentStore.h"

// How chats and messages are put into words.

std::string chatTitle(const IMDChat& chat);  // its name, else its addresses
std::string itemText(const IMItem& item);    // "bob@example.com: hello", "me: hello", "bob@example.com has left"
std::string itemState(const IMItem& item);   // "unread", "waiting", "delivered", ...
std::string itemLine(const IMItem& item);    // with its time, state, service and GUID
std::string attachmentText(const IMFileTransfer& transfer);  // its path, or how far it is, or why it has failed
std::string percentText(std::int64_t part, std::int64_t whole);
std::string sendErrorText(SendError error);

// What a listener message has to say to the user; for most, nothing.
std::vector<std::string> newsLines(const std::string& name, const Array& arguments);
