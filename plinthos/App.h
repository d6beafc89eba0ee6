#pragma once

#include "platform/apps/AppRegistry.h"
#include "platform/queues/Timer.h"
#include "plinthos/GuestLine.h"

// One app that has been launched: its program, or the plain page that stands in for one that has none.
class App : private plinthos::SceneHost {
public:
    using Reported = kondu::Reply<ApplicationReport, Error>;
    struct Events {
        Task launched;  // process() is known
        Task ended;     // may destroy the app
    };

    App(Compositor& compositor, AppRef record, LaunchInto where, Events events);

    bool isLaunched() const { return launched_; }
    int process() const { return process_; }

    void moveTo(ApplicationState state);
    // These answer when the app has been launched, and has dealt with it.
    void openURL(const std::string& url, Done done);
    void perform(ApplicationEvent event, Reported reply);
    void settle(Done done);

private:
    void update(screen::Update update) override;
    void fail(Error error) override;

    kondu::Reply<Error> explaining(Done done) const;

    const AppRef record_;
    const Events events_;
    bool launched_ = false;
    int process_ = 0;
    Layer layer_;
    std::optional<GuestLine<plinthos::AppGuest>> guest_;
    Timer launchLimit_;
    Lifetime lifetime_;
};
