#include "wardend/Holder.h"

#include "platform/kondu/LauncherLine.h"
#include "wardend/WardendLog.h"

Holder::Holder(kondu::Connection& connection, Keeper::HoldID identifier, Keepers keepers)
    : connection_(connection),
      identifier_(identifier),
      keepers_(std::move(keepers)),
      staying_(kondu::LauncherLine::current()->beginTransaction()),
      timeout_(connection.queue(), [this] { connection_.invalidate(); }) {}

void Holder::hold(std::string kind, Dictionary details, double timeoutSeconds, kondu::Reply<Error> reply) {
    const Error refusal = take(kind, details).error();
    if (!refusal) timeout_.arm(fromSeconds(timeoutSeconds));
    reply(refusal);
    if (!heldKind_) staying_.cancel();
}

Result<void> Holder::take(const std::string& kind, const Dictionary& details) {
    if (!keepers_.contains(kind) || heldKind_.value_or(kind) != kind)
        return posixError(posix::invalidArgument, "this cannot be held here");
    TRY(keepers_.at(kind)->hold(identifier_, details));
    if (std::exchange(heldKind_, kind)) return {};
    staying_ = kondu::LauncherLine::current()->beginLastingTransaction();
    wardendLog.info("Holding %{public}s for %{public}s", kind, connection_.peer().bundle);
    return {};
}

void Holder::release() {
    timeout_.cancel();
    if (const auto kind = std::exchange(heldKind_, std::nullopt)) {
        keepers_.at(*kind)->release(identifier_);
        wardendLog.info("Released %{public}s of %{public}s", *kind, connection_.peer().bundle);
    }
    staying_.cancel();
}
