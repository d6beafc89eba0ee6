#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/chatterbase/Broadcaster.h"
#include "platform/queues/Timer.h"
#include "platform/values/Error.h"

class Chatterhub;

// Tells the listeners for chats, and those that observe the database, what has happened in the store. Lives on the main
// queue.
class Herald {
public:
    explicit Herald(Chatterhub& hub);

    enum class Wakes { nobody, messagesApp, onlyMessagesApp };  // the last for what the observers have heard
    void received(const IMItem& message, const IMDChat& chat, Wakes wakes);
    void sent(const IMItem& message, const IMDChat& chat);
    void updated(const IMItem& item, const IMDChat& chat);
    void updated(const std::vector<IMItem>& items, const IMDChat& chat);
    void deleted(const std::vector<std::string>& guids, const std::vector<std::string>& chatGUIDs);
    void groupChanged(const IMDChat& before, const IMDChat& chat);  // if it has
    void joined(const IMDChat& chat);
    void removed(const IMDChat& chat);

    // The unread count and the date of the last failure are told a moment later, if they differ.
    void countsMayHaveChanged();

    // Of each write. The first failure says that the database is full, the first success after it that it no longer is.
    void wrote(const Error& failure);

    Broadcaster listeners() const;

private:
    void tellCounts();

    Chatterhub& hub_;
    Timer counting_;
    std::optional<std::int64_t> unreadCount_, lastFailure_;  // as they were told
    bool isFull_ = false;
};

// The end of a list, as much of it as one listener message has room for; with a warning if that is not all.
Array newestThatFitAFrame(Array oldestFirst);
