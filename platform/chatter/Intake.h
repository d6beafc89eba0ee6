#pragma once

#include "platform/chatter/GroupView.h"
#include "platform/chatter/transfers/Parcel.h"
#include "platform/values/Result.h"

class Chatterhub;
class IMDMessageStore;

// The one road into the store for whatever arrives: commits item and chat together, once for each GUID, and then tells
// the listeners. Lives on the main queue.
class Intake {
public:
    explicit Intake(Chatterhub& hub) : hub_(hub) {}

    // Success means that the item may be acknowledged: it is stored, was before, or is not to be.
    Result<void> receive(IMItem item, const IMDChat& seenBySender, const Parcels& parcels = {});
    // For a view of a group that has come without an item.
    Result<void> learn(const IMDChat& seenBySender);
    // For one that no network has brought, such as a replayed one. It is never sent, and nobody gets a receipt.
    Result<void> simulate(IMItem item, IMDChat chat);

private:
    IMDChat chatAfter(const std::optional<IMDChat>& known, const IMDChat& seenBySender) const;

    Chatterhub& hub_;
};
