/*
 * Keeps a launch job and a transaction for as long as the store holds unfinished work. `hold`
 * takes both and asks for a review; `review` fails what has lost its chat, service or account,
 * then either holds on or lets both go. An error leaves everything held and brings another review.
 */
#include "platform/chatter/UnsentJob.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/jobs/Jobs.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace {
constexpr Duration reviewDelay = 2s, reviewDelayAfterFailure = 60s;
}

UnsentJob::UnsentJob(Chatterhub& hub) : hub_(hub), reviewing_(hub.program.mainQueue, [this] { review(); }) {}

Result<void> UnsentJob::hold() {
    reviewSoon();
    if (transaction_) return {};
    // A job left by an earlier run of the daemon is kept as it is. If adding one fails, no
    // transaction is begun and the caller gets the error.
    if (!jobs::find(name)) TRY(jobs::add({.name = name, .standing = true}));
    transaction_ = kondu::LauncherLine::current()->beginLastingTransaction();
    return {};
}

void UnsentJob::reviewSoon() { reviewing_.arm(reviewDelay); }

void UnsentJob::review() {
    for (IMDServiceSession* session : hub_.accounts.activeSessions()) session->withdrawDeleted();
    const auto settle = [this]() -> Result<void> {
        TRY(failAbandoned());
        TRY(hub_.transfers.failAbandoned());
        hub_.downloads.proceed();
        // This comes after the abandoned ones have been failed, so that they do not keep the job
        // alive.
        if (TRY(hub_.store.messages.hasUnsentMessages()) || !TRY(hub_.store.attachments.unfinishedDownloads()).empty())
            return hold();
        // The job goes before the transaction: if it cannot be removed, the transaction stays too.
        if (jobs::find(name)) TRY(jobs::remove(name));
        transaction_.cancel();
        return {};
    };
    const Result<void> settled = settle();
    // `hold` has just armed the timer again; without this the review would repeat every 2 s while
    // anything is unsent.
    if (settled) return reviewing_.cancel();
    chatter_log.error("Could not look after the unsent messages: %{public}@", settled.error());
    reviewing_.arm(reviewDelayAfterFailure);
}

// A SIM that is not ready is no sign-out: what waits for one stays.
Result<void> UnsentJob::failAbandoned() {
    // Facts that cannot be read end the pass here, before any message is failed for want of an
    // account.
    const Facts facts = TRY(Facts(hub_.program.device).read());
    for (const IMItem& item : TRY(hub_.store.messages.unsentMessages())) {
        const IMDService* service = hub_.services.serviceWithName(item.service);
        const std::optional<IMDChat> chat = TRY(hub_.store.messages.chatForMessageGUID(item.guid));
        const bool hasService = service && service->supportsDatabase();
        const std::string account = hasService ? service->accountIDGivenBy(facts) : "";
        // An item without an account fits whichever one the service has now; one written for
        // account A fails once the service gives B, unless the service uses a SIM.
        const bool hasAccount = !account.empty() && (item.accountID == account || item.accountID.empty());
        if (chat && hasService && (hasAccount || service->usesSIM())) continue;

        const auto failed =
            TRY(hub_.store.messages.changeItem(item.guid, [](IMItem& stored) { stored.error = SendError::other; }));
        if (failed) hub_.herald.updated(*failed, chat.value_or(IMDChat()));
    }
    return {};
}
