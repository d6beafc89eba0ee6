#pragma once

#include "courierd/Part.h"
#include "platform/ether/Spool.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/AccountFacts.h"

namespace courierd {

// What only lets the other side forget something is gathered for so long, and said at once.
inline constexpr Duration tidyingDelay = 20ms;

// The one spool of outbox and inbox, so that a letter leaves one and its report or receipt enters the other at once.
// An outgoing letter has no `from`; an incoming one no `to`; a report or a receipt for a program neither.
class Mailroom {
public:
    Mailroom(Context& context, std::unique_ptr<ether::Spool> spool) : context(context), spool(std::move(spool)) {}

    std::function<void(const ether::Letter&)> arrived;  // after a commit, for each letter that programs may now have
    Task changed;                                       // after those
    bool commit(ether::Spool::Changes changes);

    // The key of the report or the receipt for the message of that key.
    static std::string noticeKey(ether::Envelope::Kind kind, const std::string& key);

    // What to store with a letter to or from that device: nothing where a pairing or the telephone network carries it.
    std::string accountFor(const ether::Envelope& envelope, const ether::DeviceID& peer);
    const std::string& account();  // its name, since each account server has another identifier for it
    Date now() const { return context.queue->engine.wallTime(); }

    Context& context;
    const std::unique_ptr<ether::Spool> spool;

private:
    const NotifyName accountChanges_{facts::accountChangedName};
    std::optional<std::uint64_t> accountReadAt_;
    std::string account_;
};

}  // namespace courierd
