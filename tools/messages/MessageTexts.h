#pragma once

#include "platform/chatter/ChatNews.h"

// How chats and messages are put into words.

std::string chatTitle(const IMDChat& chat);  // its name, else its addresses
std::string itemText(const IMItem& item);    // "bob@example.com: hello", "me: hello", "bob@example.com has left"
std::string itemState(const IMItem& item);   // "unread", "waiting", "delivered", ...
std::string itemLine(const IMItem& item);    // with its time, state, service and GUID
std::string sendErrorText(SendError error);

// What a listener message has to say to the user; for most, nothing.
std::vector<std::string> newsLines(const std::string& name, const Array& arguments);
