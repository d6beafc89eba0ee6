#pragma once

#include <memory>
#include <vector>

struct WalletForegroundActiveState {
    bool foreground = false, foregroundActive = false;
    bool operator==(const WalletForegroundActiveState&) const = default;
};

struct WalletForegroundActiveArbiterObserver {
    virtual ~WalletForegroundActiveArbiterObserver() = default;
    virtual void foregroundActiveArbiterDidUpdateForegroundActiveState(WalletForegroundActiveState state) = 0;
};

// Says whether the program is in front and active, from the events of its life. Observers hear of changes only, before
// the event's call returns. Belongs to the main queue.
class WalletUIForegroundActiveArbiter {
public:
    static std::shared_ptr<WalletUIForegroundActiveArbiter> sharedInstance();

    WalletForegroundActiveState state() const { return state_; }
    WalletForegroundActiveState registerObserver(WalletForegroundActiveArbiterObserver& observer);
    void unregisterObserver(WalletForegroundActiveArbiterObserver& observer);

    void willEnterForeground() { change({true, state_.foregroundActive}); }
    void didBecomeActive() { change({true, true}); }
    void willResignActive() { change({state_.foreground, false}); }
    void didEnterBackground() { change({}); }
    void willTerminate() { change({}); }

private:
    void change(WalletForegroundActiveState state);

    WalletForegroundActiveState state_;
    std::vector<WalletForegroundActiveArbiterObserver*> observers_;
};

// The frameworks follow changes of other programs at once only while their own program's arbiter says that it is in
// front.
class WalletKonduService {
public:
    static void setForegroundActiveArbiter(std::shared_ptr<WalletUIForegroundActiveArbiter> arbiter);
    static bool isInForeground();

private:
    std::shared_ptr<WalletUIForegroundActiveArbiter> arbiter_;
};
