#pragma once

#include "platform/plinthos/HomeProtocol.h"
#include "platform/queues/Timer.h"
#include "plinthos/DisplayLayout.h"
#include "plinthos/GuestLine.h"

// One remote alert, from its request to its end.
class Card : private plinthos::CardHost {
public:
    enum class State {
        waiting,      // for its turn
        configuring,  // its program has been asked to make it
        ready,        // and has done so
        shown,
        held,     // in place of the three above, under the fact `hold-cards`
        leaving,  // it has left the screen, and its program is being told
        over,
    };

    struct Request {
        PLSRemoteAlertDefinition definition;
        PLSRemoteAlertConfigurationContext context;
        kondu::Peer requester;
        std::shared_ptr<plinthos::RemoteAlertObserver> observer;
        Done ended;
    };

    // `changed` comes at each new state or option, and must not destroy the card.
    Card(Compositor& compositor, DisplayLayout& layout, std::uint64_t number, Request request, Task changed);

    State state() const { return state_; }
    bool isUp() const { return state_ == State::shown || state_ == State::held; }
    const plinthos::CardOptions& options() const { return options_; }
    const kondu::Peer& requester() const { return request_.requester; }
    Dictionary description() const;

    void goOn();  // it is its turn: starts a waiting one, shows one that is ready
    void pressHomeButton(Done done);
    void end(Error error = {}, Done whenOver = {});  // the first error counts

    const std::uint64_t number;

private:
    void update(screen::Update update) override;
    void fail(Error error) override;
    void setOptions(plinthos::CardOptions options) override;
    void dismiss() override;

    void configure();
    void show();
    void tellActivated();
    void finish(const Error& error);
    void enter(State state);

    Compositor& compositor_;
    DisplayLayout& layout_;
    const Request request_;
    const Task changed_;
    State state_ = State::waiting;
    plinthos::CardOptions options_;
    bool activated_ = false;
    Error error_;
    std::vector<Done> whenOver_;
    Subscription inLayout_;
    std::optional<Layer> layer_;
    std::optional<GuestLine<plinthos::CardGuest>> guest_;
    Timer limit_;
    Lifetime lifetime_;
};
