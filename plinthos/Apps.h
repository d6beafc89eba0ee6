#pragma once

#include <deque>
#include <map>

#include "platform/plinthos/HomeProtocol.h"
#include "plinthos/App.h"
#include "plinthos/ScreenState.h"

// Tells of the end of a process, on the main queue, while the subscription is held.
using WatchProcess = std::function<Subscription(int process, Task ended)>;

// The apps that have been launched, the programs that were suspended, and who wants to hear of them.
class Apps {
public:
    Apps(Compositor& compositor, const ScreenState& screen, WatchProcess watchProcess);

    // Also ends a suspension, even of a program that is no app.
    void launch(const std::string& identifier, LaunchInto where, Done done);
    void openURL(const std::string& identifier, const std::string& url, Done done);
    void send(const std::string& identifier, ApplicationEvent event, App::Reported reply);
    void sendFrontToBackground(Done done);
    void suspend(const std::string& identifier, int process, Done done);
    void screenChanged();

    std::vector<ApplicationInfo> states() const;
    std::vector<std::string> openedURLs() const { return {opened_.begin(), opened_.end()}; }
    Subscription observe(std::shared_ptr<plinthos::ApplicationObserver> observer);

private:
    struct Known {
        std::unique_ptr<App> app;  // none: a program that was suspended
        int process = 0;           // of such a program
        Subscription untilItEnds;
        bool suspended = false;
        ApplicationInfo reported;
    };

    Result<App*> bringUp(const std::string& identifier, LaunchInto where);
    void setFront(const std::string& identifier);
    void forget(std::string identifier);
    void forgetRemovedApps();
    void report();

    Compositor& compositor_;
    const ScreenState& screen_;
    const WatchProcess watchProcess_;
    std::map<std::string, Known> known_;
    std::string front_;
    std::deque<std::string> opened_;
    std::list<std::shared_ptr<plinthos::ApplicationObserver>> observers_;
    const Subscription installs_;
    Lifetime lifetime_;
};
