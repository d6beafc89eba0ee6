#pragma once

#include "platform/settings/FollowUpFacts.h"

// What the user is asked to see to. The items are the fact `follow-up-items`. All here is for any queue.

struct NWLFollowUpItem {
    std::string uniqueIdentifier;
};

class NWLFollowUpController {
public:
    using Completion = std::function<void(Result<std::vector<NWLFollowUpItem>>)>;

    // Answers later, on a background queue, with the items as they were at the call.
    void pendingFollowUpItemsWithCompletion(Completion completion) const;
};

struct QDPFollowUpContext {
    static QDPFollowUpContext contextForStateRepair() { return {"x-qdp"}; }

    std::string identifier;
    bool shouldNotify = false, force = false;  // only logged
};

// Asks the user to mend the protection of their cloud data.
class QDPFollowUpController {
public:
    Result<void> postFollowUpWithContext(const QDPFollowUpContext& context) const;  // an item is listed once
};
