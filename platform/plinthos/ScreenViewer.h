#pragma once

#include "platform/plinthos/ViewerProtocol.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// Keeps a copy of the screen, and acts for the user. Starts the home process; the program needs the entitlement
// plinthos::viewerEntitlement. Belongs to the queue that it is given; its handlers come there.
class ScreenViewer : private plinthos::ScreenObserver {
public:
    using Done = std::function<void(Error)>;  // after the owner of the page has answered and its changes have come

    explicit ScreenViewer(std::shared_ptr<Queue> queue);
    ~ScreenViewer() override;

    // After the change has been applied to screen(). The first brings the whole screen, even an empty one.
    std::function<void(const screen::ScreenChange&)> changed;
    // The home process has ended or refused us. Nothing follows; a new viewer starts it again.
    std::function<void(Error)> lost;

    void start();
    const screen::Screen& screen() const { return screen_; }

    void act(screen::LayerNumber layer, screen::Action action, Done done = {});
    void pressHomeButton(Done done = {});
    void touch(Done done = {});  // wakes the screen
    // The user has closed the window: all cards end and whatever else shows goes, so that the screen is empty.
    void closeWindow(Done done = {});

    // For the rest of what a user can do.
    plinthos::ViewerRequests& requests() { return *requests_; }

private:
    void screenChanged(screen::ScreenChange change) override;
    void lose(const Error& error);
    kondu::Reply<Error> replyFor(Done done);

    screen::Screen screen_;
    const std::shared_ptr<kondu::Connection> connection_;
    const std::shared_ptr<plinthos::ViewerRequests> requests_;
    Lifetime lifetime_;
};
