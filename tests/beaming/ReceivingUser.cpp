/*
 * Plays a user who watches incoming transfers and answers them after a time for thinking. Each
 * start of the app registers an observer, whose news goes through take() into the list of
 * transfers; an update that offers a choice also schedules act(). Transfers are matched by
 * identifier and never taken off the list, so an index stays good while references may not.
 */
#include "tests/beaming/ReceivingUser.h"

#include <algorithm>

namespace {

using State = SFFlicketTransferState;

// Finds the observer of the current program, so it has to run inside the app; dismissAll() enters
// it for that reason.
void trigger(const SFFlicketAction& action) {
    Program::current().find<SFFlicketTransferObserver>()->triggerAction(action);
}

bool hasFailed(const SFFlicketTransfer& record) {
    return record.transferState == State::cancelled || record.transferState == State::failed;
}

bool awaitsChoice(const SFFlicketTransfer& record) { return !hasFailed(record) && !record.possibleActions().empty(); }

}  // namespace

// A completed transfer stays open until it is removed.
bool ReceivingUser::Seen::isOpen() const { return !lost && removals == 0 && !hasFailed(record); }

ReceivingUser::ReceivingUser(BeamingDevice& device)
    : app(device.device.client({.identifier = "com.example.observer"}, [this] { observe(); })) {}

void ReceivingUser::observe() {
    // A daemon tells a new observer of what it still has.
    const Task forgetAll = [this] {
        // What the daemon still has comes back through take(), which clears the mark; the rest
        // stays lost.
        for (Seen& transfer : transfers) transfer.lost = true;
    };
    forgetAll();
    Program::current().publish<SFFlicketTransferObserver>(
        std::make_shared<SFFlicketTransferObserver>(SFFlicketTransferObserver::Handlers{
            .updated = [this](const SFFlicketTransfer& record) { updated(record); },
            .removed = [this](const SFFlicketTransfer& record) { ++transfers[take(record)].removals; },
            .interrupted = forgetAll}));
}

std::size_t ReceivingUser::take(const SFFlicketTransfer& record) {
    auto seen =
        std::ranges::find(transfers, record.identifier, [](const Seen& each) { return each.record.identifier; });
    if (seen == transfers.end()) seen = transfers.emplace(seen);
    seen->record = record;
    seen->lost = false;
    if (seen->states.empty() || seen->states.back() != record.transferState)
        seen->states.push_back(record.transferState);
    changed();
    return seen - transfers.begin();
}

void ReceivingUser::updated(const SFFlicketTransfer& record) {
    const std::size_t index = take(record);
    if (awaitsChoice(record)) SFMainQueue()->after(thinkingTime, [this, index] { act(index); });
}

void ReceivingUser::act(std::size_t index) {
    Seen& transfer = transfers[index];
    // Much can have happened during the thinking, so the choice is checked again.
    if (!transfer.isOpen() || !awaitsChoice(transfer.record)) return;
    if (answer == Answer::decline) dismiss(transfer);
    if (answer != Answer::accept) return;
    // An acceptance after a dismissal is still triggered but does not count.
    transfer.accepted |= !transfer.dismissed;
    trigger(transfer.record.possibleActions().front());
    changed();
}

void ReceivingUser::dismiss(Seen& transfer) {
    if (transfer.lost || transfer.removals > 0 || !transfer.record.cancelAction) return;
    transfer.dismissed = true;
    trigger(*transfer.record.cancelAction);
}

void ReceivingUser::dismissAll() {
    app.run([this] {
        for (Seen& transfer : transfers) dismiss(transfer);
    });
}
