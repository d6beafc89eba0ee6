#pragma once

#include <map>

#include "platform/kondu/Connection.h"
#include "platform/queues/Timer.h"
#include "platform/warden/Warden.h"
#include "wardend/Keeper.h"

using Keepers = std::map<std::string_view, std::shared_ptr<Keeper>>;  // by kind

// One client, and the thing that it holds. Lives on the main queue; owned by its connection.
class Holder final : public Warden {
public:
    Holder(kondu::Connection& connection, Keeper::HoldID identifier, Keepers keepers);

    void hold(std::string kind, Dictionary details, double timeoutSeconds, kondu::Reply<Error> reply) override;
    void release();

private:
    Result<void> take(const std::string& kind, const Dictionary& details);

    kondu::Connection& connection_;
    const Keeper::HoldID identifier_;
    const Keepers keepers_;
    std::optional<std::string> heldKind_;
    Subscription staying_;  // from its arrival, and as long as something is held
    Timer timeout_;
};
