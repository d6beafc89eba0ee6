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
    virtual bool applicationContinueUserActivity(const std::string& /*type*/, const Dictionary& /*userInfo*/) {
        return false;
    }
    virtual void applicationPerformActionForShortcutItem(const std::string& /*type*/, const Dictionary& /*userInfo*/,
                                                         std::function<void(bool handled)> completion) {
        completion(false);
    }
    virtual void applicationPerformFetch(std::function<void(BackgroundFetchResult)> completion) {
        completion(BackgroundFetchResult::noData);
    }

    // Asked after each entry into the background. With yes the state is kept, as Library/Apps/IDENTIFIER/State.plist,
    // and offered between the two calls of the next launch; with no an earlier one is forgotten.
    virtual bool applicationShouldSaveApplicationState(Dictionary& /*coder*/) { return false; }
    virtual void applicationWillEncodeRestorableState(Dictionary& /*coder*/) {}
    virtual bool applicationShouldRestoreApplicationState(const Dictionary& /*coder*/) { return false; }
    virtual void applicationDidDecodeRestorableState(const Dictionary& /*coder*/) {}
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

    // Performance tests, one at a time. An app that has some overrides the first; here each name fails. A report about
    // another test than the running one is passed over.
    virtual bool runTest(const std::string& name, const Dictionary& options);
    const std::string& runningTest() const { return test_.name; }
    void startedTest(const std::string& name);
    void finishedTest(const std::string& name) { endTest(name, {true, {"finished"}}); }
    void failedTest(const std::string& name, const std::string& failure) {
        endTest(name, {false, {"failed: " + failure}});
    }

private:
    class WindowStage;
    using Reported = kondu::Reply<ApplicationReport, Error>;
    struct RunningTest {
        std::string name;
        bool started = false;
        Reported reply;
    };

    void accept(kondu::Connection& connection);
    void launch(LaunchInto where, kondu::Reply<int, Error> process) override;
    void moveTo(ApplicationState state) override;
    void openURL(std::string url, kondu::Reply<Error> reply) override;
    void perform(ApplicationEvent event, Reported reply) override;
    void enter(ApplicationState state);
    void endTest(const std::string& name, ApplicationReport report);
    void saveState();
    void restoreState();

    const std::shared_ptr<ApplicationDelegate> delegate_;
    const std::shared_ptr<WindowStage> stage_;
    std::shared_ptr<kondu::Connection> connection_;
    ApplicationState state_ = ApplicationState::background;
    bool launched_ = false;
    RunningTest test_;
    Subscription serving_, termination_, inForeground_;
    Lifetime lifetime_;
};
