/*
 * Decides whether files may be transferred: on external power, in the foreground, or until the
 * latest of several deadlines. Changes of state or deadline end in review(), which tells a changed
 * verdict and sets the timer for the last deadline. The delegate stores the deadlines, and the
 * constructor reads them back.
 */
#include "platform/glimvar/MSPowerBudget.h"

#include <algorithm>

#include "platform/glimvar/Names.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"

namespace glimvar {

namespace {
Date budgetTime() { return Program::current().engine.wallTime(); }
}  // namespace

MSPowerBudget::MSPowerBudget(std::string personID, MSPowerBudgetDelegate& delegate)
    : personID(std::move(personID)), delegate_(delegate), expiry_(Program::current().mainQueue, [this] { review(); }) {
    const Dictionary stored = delegate_.MSPowerBudgetDidRequestPersistedValues(*this).value_or(Dictionary());
    for (Allowance& allowance : allowances_) allowance.deadline = {stored.get(allowance.key, 0.0)};
    // Set before review(), so that a restored permission is not announced as a change.
    wasAllowed_ = isFileTransferAllowed();
    review();
}

Date MSPowerBudget::lastDeadline() const { return std::ranges::max(allowances_, {}, &Allowance::deadline).deadline; }

bool MSPowerBudget::isFileTransferAllowed() const {
    return hasExternalPower_ || isInForeground_ || budgetTime() < lastDeadline();
}

void MSPowerBudget::set(bool& state, bool value) {
    state = value;
    review();
}

void MSPowerBudget::didEndForegroundFocus() {
    // A repeated call finds false and does not extend the allowance.
    if (std::exchange(isInForeground_, false)) allowAfter(lossOfForeground);
}

void MSPowerBudget::setLimit(Occasion occasion, double seconds) {
    allowances_[occasion].limitSeconds = seconds;
    // A limit can shorten a running deadline but not extend it: at time 100 with deadline 400, a
    // limit of 200 gives 300, and one of 500 leaves 400.
    if (const Date latest = budgetTime().plusSeconds(seconds); latest < allowances_[occasion].deadline)
        setDeadline(occasion, latest);
}

void MSPowerBudget::allowAfter(Occasion occasion) {
    setDeadline(occasion, budgetTime().plusSeconds(allowances_[occasion].limitSeconds));
}

void MSPowerBudget::setDeadline(Occasion occasion, Date deadline) {
    allowances_[occasion].deadline = deadline;
    // All deadlines are handed over, not just the changed one.
    Dictionary values;
    for (const Allowance& allowance : allowances_) values[allowance.key] = allowance.deadline.since1970;
    delegate_.didRequestStorageOfPersistedValues(*this, std::move(values));
    review();
}

void MSPowerBudget::review() {
    const bool allowed = isFileTransferAllowed();
    // The timer is needed only while deadlines alone give permission; power and foreground report
    // their own end.
    if (allowed && !hasExternalPower_ && !isInForeground_)
        expiry_.arm(lastDeadline());
    else
        expiry_.cancel();
    // The new verdict is stored before anyone is told, so a call back into this object compares
    // with the current one.
    if (std::exchange(wasAllowed_, allowed) == allowed) return;
    NotificationCenter::current()->post(allowed ? kMSPowerBudgetDidBeginAllowingFileTransferNotification
                                                : kMSPowerBudgetDidEndAllowingFileTransferNotification,
                                        this, {{kMSGAPersonIDKey, personID}});
    if (allowed) delegate_.MSPowerBudgetGotSignificantEvent(*this);
}

}  // namespace glimvar
