#pragma once

#include <functional>

#include "platform/chatter/IMDChat.h"
#include "platform/chatter/transfers/Parcel.h"
#include "platform/values/Result.h"

class Chatterhub;
class IMDMessageStore;

// The one road into the store for whatever arrives: commits item and chat together, once for each GUID, and then tells
// the listeners. Lives on the main queue.
class Intake {
public:
    explicit Intake(Chatterhub& hub) : hub_(hub) {}

    // `chat` is the item's chat as its sender sees it, and is believed only if that is new here. Success means that the
    // item may be acknowledged: it is stored, was before, or is not to be.
    Result<void> receive(IMItem item, const IMDChat& chat, const Parcels& parcels = {});
    // For one that no network has brought, such as a replayed one. It is never sent, and nobody gets a receipt.
    Result<void> simulate(IMItem item, IMDChat chat);

private:
    // As it is after the item; nothing for a change that is not its sender's to make.
    Result<std::optional<IMDChat>> chatFor(const IMItem& item, const IMDChat& seenBySender);

    Chatterhub& hub_;
};

// Tells the user's addresses.
using IsOwnAddress = std::function<bool(std::string_view)>;

// Changes the chat as an item of another type than a message says.
void applyGroupChange(const IMItem& change, IMDChat& chat, const IsOwnAddress& isOwn);
// Changes the chat as any item says that has arrived: who writes in a group is in it. False for a change that is not
// its sender's to make.
Result<bool> applyArrived(const IMItem& item, const IMDChat& seenBySender, IMDChat& chat, IMDMessageStore& messages,
                          const IsOwnAddress& isOwn);
