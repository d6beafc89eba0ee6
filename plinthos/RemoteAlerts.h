#pragma once

#include "plinthos/Card.h"
#include "plinthos/ScreenState.h"

// The remote alerts, in the order of their requests. One is up at a time, unless it lets the next lie above it.
class RemoteAlerts {
public:
    // `changed` comes when another card may be on top, or that one has changed its options.
    RemoteAlerts(Compositor& compositor, DisplayLayout& layout, const ScreenState& screen, Task changed);

    // Answers the alert's number; 0 when it was refused, which the request's `ended` has heard then.
    std::uint64_t raise(Card::Request request);
    Subscription endOnCancel(std::uint64_t number);
    Card* find(std::uint64_t number);
    Card* top();  // the uppermost that is up
    bool allowBanners();
    std::vector<Dictionary> descriptions() const;

    void endShown();
    void endAll();
    void advanceSoon();

private:
    Result<std::size_t> admit(const Card::Request& request) const;
    void advance();

    struct Queued {
        std::unique_ptr<Card> card;
        std::size_t size;
    };

    Compositor& compositor_;
    DisplayLayout& layout_;
    const ScreenState& screen_;
    const Task changed_;
    std::vector<Queued> queue_;
    std::uint64_t lastNumber_ = 0;
    Timer advanceDue_;
    Lifetime lifetime_;
};
