#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/chatter/transfers/Downloads.h"
#include "platform/values/Result.h"

class Chatterhub;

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
    using Fetch = Downloads::Fetch;

    bool hasRoomToSpare() const;  // else the rest is for those whom the user wants to hear
    Result<Fetch> fetchFor(const IMItem& item, const IMDChat& chat) const;
    // As it is after the item; nothing for a change that is not its sender's to make.
    Result<std::optional<IMDChat>> chatFor(const IMItem& item, const IMDChat& seenBySender);

    Chatterhub& hub_;
};

// Changes the chat as an item of another type than a message says. `isOwn` tells the user's addresses.
void applyGroupChange(const IMItem& change, IMDChat& chat, const std::function<bool(std::string_view)>& isOwn);
