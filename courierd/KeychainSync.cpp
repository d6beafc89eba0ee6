/*
 * Syncs the keychain by exchanges with the neighbourhood, one at a time. sync() has
 * beginExchange() follow the account facts and send what is unsent; the answer passes through
 * received() to finishExchange(), which records in the replica what was delivered and what came.
 * underWay_ keeps the exchange until its answer or the loss of the connection, and isDue_ asks for
 * another one after it. An error in either half goes to retryAfter(), which sets the timer.
 */
#include "courierd/KeychainSync.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/settings/AccountFacts.h"

namespace courierd {

namespace {
constexpr Duration keychainRetryDelay = 30s;
}

KeychainSync::Conditions KeychainSync::Conditions::of(const Device& device) {
    const auto info = ether::DeviceInfo::of(device);
    return {info.account, info.accountID, Facts(device).get(facts::keychainViewsOff), info.hasNetwork(),
            Facts(device).isUnlocked()};
}

Result<std::unique_ptr<Part>> KeychainSync::open(Context& context) { return std::make_unique<KeychainSync>(context); }

KeychainSync::KeychainSync(Context& context)
    : context_(context),
      retry_(context.queue, [this] { sync(); }),
      factChanges_(Facts(context.device)
                       .observeAny(context.queue,
                                   [this] {
                                       // Compares with what the last exchange began under, so
                                       // changes of other facts start nothing.
                                       if (Conditions::of(context_.device) != conditions_) sync();
                                   })),
      itemChanges_(NotifyName(kKeychainUnsentChangesName).observe(context.queue, [this] { sync(); })) {
    sync();
}

ether::Client::Handlers KeychainSync::handlers() {
    return {.connected = [this] { sync(); },
            .received = [this](const ether::Frame& frame) { received(frame); },
            .lost = [this](const Error&) { underWay_.reset(); }};
}

void KeychainSync::received(const ether::Frame& frame) {
    if (frame.as<ether::keychainSync::Nudge>()) {
        // Refused items get another chance, as there may be room for them now.
        passedOver_.clear();
        sync();
    } else if (auto answer = frame.as<Answer>(); answer && underWay_) {
        // underWay_ is emptied before the answer is handled, so that the next sync() can send.
        retryAfter(finishExchange(*std::exchange(underWay_, std::nullopt), std::move(*answer)));
        if (isDue_) sync();
    }
}

void KeychainSync::sync() {
    // Many calls during one exchange lead to a single further one.
    isDue_ = underWay_.has_value();
    retryAfter(beginExchange());
}

Result<void> KeychainSync::beginExchange() {
    conditions_ = Conditions::of(context_.device);
    // Without an account or an item table there is nothing to follow, and no replica is opened.
    if (conditions_.account.empty() && keychain::ItemTable::isAbsent(context_.device)) return {};
    if (!replica_) replica_ = TRY(keychain::Replica::open(context_.device));
    // Also while an exchange is under way: a sign-out waits for no answer.
    Exchange exchange{TRY(replica_->followFacts()), conditions_.unlocked};
    if (exchange.position.account.empty() || underWay_) return {};

    if (!client_) client_.emplace(ether::ServiceID::keychain, context_.queue, handlers());
    // Not a failure, so no timer: the connection or the changed fact calls sync() again.
    if (!client_->connected() || !conditions_.hasNetwork) return {};
    // A locked device, or one that knows no epoch yet, still asks, but sends no changes.
    if (exchange.unlocked && !exchange.position.epoch.empty())
        exchange.changes = TRY(replica_->unsent(exchange.position.viewsOff, passedOver_));
    if (client_->send(exchange)) underWay_ = std::move(exchange);
    return {};
}

Result<void> KeychainSync::finishExchange(Exchange exchange, Answer answer) {
    if (answer.outcome == Answer::Outcome::noRoute) return {};
    // The account or another part of the position changed meanwhile. The answer belongs to the old
    // one and is dropped.
    if (TRY(replica_->followFacts()) != exchange.position) {
        isDue_ = true;
        return {};
    }
    if (answer.outcome == Answer::Outcome::otherEpoch) {
        TRY(replica_->beginEpoch(answer.epoch));
        isDue_ = true;
        return {};
    }
    if (answer.outcome != Answer::Outcome::served)
        return posixError(posix::inputOutput, "the neighbourhood has failed");

    if (!answer.refused.empty())
        courierLog.warning("The neighbourhood refuses %d keychain items", answer.refused.size());
    passedOver_.insert(answer.refused.begin(), answer.refused.end());
    keychain::Replica::Progress progress{.state = {exchange.position, std::move(answer.peers)}};
    std::size_t size = 0;
    for (const keychain::Change& change : answer.changes) size += change.content.size();
    // Nothing has been recorded yet, so the whole exchange is made again after the delay.
    if (!context_.storage.hasRoomFor(size)) return posixError(posix::noSpace, "what has come would fill the disk");
    // Looks again, as the device may have been locked since it asked. Then just the peers are
    // recorded, and the position stays, so the same changes come again.
    if (const Conditions now = Conditions::of(context_.device); now.unlocked && now.hasNetwork) {
        progress.delivered = exchange.changes;
        // Refused items stay unsent in the replica.
        std::erase_if(progress.delivered,
                      [&](const keychain::Change& sent) { return std::ranges::count(answer.refused, sent.key); });
        progress.received = std::move(answer.changes);
        progress.state.position.applied = answer.upTo;
    } else {
        conditions_ = now;  // so that their return is a change
    }
    TRY(replica_->record(progress));
    // The next exchange tells what was applied, and takes the next batch.
    isDue_ |= progress.state.position != exchange.position || !exchange.changes.empty() || !progress.received.empty();
    return {};
}

void KeychainSync::retryAfter(const Result<void>& result) {
    if (result) return;
    courierLog.error("The keychain cannot be synced just now: %{public}@", result.error());
    retry_.arm(keychainRetryDelay);
}

}  // namespace courierd
