#pragma once

#include "platform/plinthos/Guest.h"

// What an app does at the events of its life. Called on the main queue.
struct ApplicationDelegate {
    virtual ~ApplicationDelegate() = default;

    // Once. The state is `background`, or `inactive` in a launch into the foreground, which has no "will enter".
    virtual void applicationWillFinishLaunching() {}
    virtual void applicationDidFinishLaunching() {}

    virtual void applicationWillEnterForeground() {}
    virtual void applicationDidBecomeActive() {}
    virtual void applicationWillResignActive() {}
    virtual void applicationDidEnterBackground() {}
    virtual void applicationWillTerminate() {}

    virtual bool applicationOpenURL(const std::string& /*url*/) { return false; }  // whether it takes the address
};

// A program that is an app. The home process reaches it through a service of its manifest, which its AppRecord names.
// In the foreground it holds a transaction. Belongs to the main queue.
class Application : private plinthos::ContentGuest<plinthos::AppGuest> {
public:
    // The whole of an app's start function. The app is launched when the home process says so.
    static void run(std::string service, std::shared_ptr<ApplicationDelegate> delegate);
    static Application& current();

    Application(std::string service, std::shared_ptr<ApplicationDelegate> delegate);
    ~Application() override;

    ApplicationState applicationState() const { return state_; }
    // The content appears at once and stays so; the user sees it while the app is in front.
    void setWindow(const screen::MakeContent& make);

private:
    class WindowStage;

    void accept(kondu::Connection& connection);
    void launch(LaunchInto where, kondu::Reply<int, Error> process) override;
    void moveTo(ApplicationState state) override;
    void openURL(std::string url, kondu::Reply<Error> reply) override;
    void enter(ApplicationState state);

    const std::shared_ptr<ApplicationDelegate> delegate_;
    const std::shared_ptr<WindowStage> stage_;
    std::shared_ptr<kondu::Connection> connection_;
    ApplicationState state_ = ApplicationState::background;
    bool launched_ = false;
    Subscription serving_, termination_, inForeground_;
    Lifetime lifetime_;
};
