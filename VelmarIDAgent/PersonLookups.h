#pragma once

#include "VelmarIDAgent/SDVelmarIDDatabaseManager.h"
#include "VelmarIDAgent/SDVelmarIDServerTask.h"

// The running searches for the account behind an address or a number. For any queue, and independent of the main one,
// which may be waiting for a search. Owned by the agent.
class PersonLookups : public std::enable_shared_from_this<PersonLookups> {
public:
    using Completion = std::function<void(Result<SFVelmarIDPersonInfo>)>;

    struct Search {
        std::string emailOrPhone;
        std::string velmarID;                              // who asks
        std::shared_ptr<SDVelmarIDDatabaseManager> cache;  // optional
        std::shared_ptr<Queue> queue;
        Completion completion;  // comes once, on that queue, never from inside a call
    };

    void start(const Search& search);
    void invalidate();  // cancels those that run

private:
    using Request = std::shared_ptr<SDVelmarIDServerTask>;

    bool remove(const Request& request);

    std::mutex mutex_;
    std::vector<Request> findPersonRequests_;
};
