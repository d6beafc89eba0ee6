#pragma once

#include <array>

#include "platform/queues/WallClockTimer.h"
#include "platform/values/Value.h"

namespace glimvar {

class MSPowerBudget;

class MSPowerBudgetDelegate {
public:
    virtual std::optional<Dictionary> MSPowerBudgetDidRequestPersistedValues(const MSPowerBudget& budget) = 0;
    virtual void didRequestStorageOfPersistedValues(const MSPowerBudget& budget, std::optional<Dictionary> values) = 0;
    virtual void MSPowerBudgetGotSignificantEvent(const MSPowerBudget& budget) = 0;  // it has begun to allow

protected:
    ~MSPowerBudgetDelegate() = default;
};

// Says whether one person's files may be fetched now: on external power, in the foreground, and for a while after a
// push, the loss of the foreground and a global reset sync. It posts each change. Lives on the main queue.
class MSPowerBudget {
public:
    MSPowerBudget(std::string personID, MSPowerBudgetDelegate& delegate);

    // A shorter limit also shortens a time that is running.
    void setMaxActiveTimeAfterPush(double seconds) { setLimit(push, seconds); }
    void setMaxActiveTimeAfterLossOfForeground(double seconds) { setLimit(lossOfForeground, seconds); }
    void setMaxActiveTimeAfterGlobalResetSync(double seconds) { setLimit(globalResetSync, seconds); }

    void didBeginExternalPower() { set(hasExternalPower_, true); }
    void didEndExternalPower() { set(hasExternalPower_, false); }
    void didBeginForegroundFocus() { set(isInForeground_, true); }
    void didEndForegroundFocus();
    void didReceivePushNotification() { allowAfter(push); }
    void didReceiveGlobalResetSync() { allowAfter(globalResetSync); }
    void shutDown() { expiry_.cancel(); }

    bool isFileTransferAllowed() const;

    const std::string personID;
    std::string focusAlbumGUID, focusAssetCollectionGUID;

private:
    enum Occasion { push, lossOfForeground, globalResetSync };
    struct Allowance {
        const char* key;
        double limitSeconds = 0;
        Date deadline;
    };

    void set(bool& state, bool value);
    void setLimit(Occasion occasion, double seconds);
    void allowAfter(Occasion occasion);
    void setDeadline(Occasion occasion, Date deadline);
    void review();
    Date lastDeadline() const;

    MSPowerBudgetDelegate& delegate_;
    std::array<Allowance, 3> allowances_{{{"push"}, {"lossOfForeground"}, {"globalResetSync"}}};
    bool hasExternalPower_ = false, isInForeground_ = false, wasAllowed_ = false;
    WallClockTimer expiry_;
};

}  // namespace glimvar
