#pragma once

#include "platform/chatter/AgentRequest.h"
#include "platform/chatter/IMDChat.h"
#include "platform/queues/Timer.h"

class Chatterhub;

// Asks Postwright which messages go as SMS instead, have waited too long, or have expired, and has its verdicts carried
// out. The time at which to ask again is a job, which outlasts the daemon. Lives on the main queue.
class Relaymoor {
public:
    static constexpr const char* jobName = "com.velmar.parleyd.relaymoor";

    explicit Relaymoor(Chatterhub& hub);

    void start();
    void checkSoon();
    void checkSoonIfDue();  // after a change of the store: if any message is unsent or expires
    // Whether the daemon itself has seen it unsent for so long that it may be given up: its date may be a wrong
    // clock's.
    bool hasWaitedLong(const IMItem& unsent) const;

    // For a message whose sending has failed, before that is stored or told. Either the message is taken from its
    // session for another, or `noRoute` comes; neither once the request is destroyed.
    std::unique_ptr<AgentRequest> askForRoute(const IMItem& message, const IMDChat& chat, SendError error,
                                              Task noRoute);

private:
    struct Command;

    void check();
    void noteUnsent();
    void replied(const Command& command, const Result<Dictionary>& reply);
    void callBackIn(double seconds);
    void finishCheck();
    void setJob(std::optional<Date> due);

    Chatterhub& hub_;
    Timer checking_;
    std::vector<std::unique_ptr<AgentRequest>> requests_;  // of the check that is under way
    int unanswered_ = 0;
    bool checksAgain_ = false;
    std::optional<Date> callBack_, jobDue_;
    std::map<std::pair<std::string, MessageTime>, Instant> waitUntil_;  // by GUID and date; no sleep counts
    Subscription jobRuns_, settingChanges_;
};
