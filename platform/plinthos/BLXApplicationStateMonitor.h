#pragma once

#include <map>
#include <set>

#include "platform/plinthos/HomeProtocol.h"
#include "platform/plinthos/StandingLine.h"

// Answers and reports the states of apps. It never starts the home process: while none runs every app is gone, and
// one that starts later is heard from then on. Belongs to its queue, where handler and completions come.
class BLXApplicationStateMonitor : private plinthos::ApplicationObserver {
public:
    using Answered = std::function<void(const ApplicationInfo&)>;  // of what is not known: the state `gone`

    explicit BLXApplicationStateMonitor(std::shared_ptr<Queue> queue);

    // Hears the states that are there when the monitor is made, then each change.
    std::function<void(const ApplicationInfo&)> handler;
    // Until this is called the handler hears of all apps.
    void updateInterestedBundleIDs(std::set<std::string> bundleIdentifiers);

    void applicationInfoForApplication(std::string bundleIdentifier, Answered answered);
    void applicationInfoForPID(int process, Answered answered);
    void applications(std::function<void(std::vector<ApplicationInfo>)> answered);

private:
    void applicationChanged(ApplicationInfo info) override;
    void homeProcessEnded();
    void find(std::function<bool(const ApplicationInfo&)> matches, ApplicationInfo otherwise, Answered answered);

    const std::shared_ptr<Queue> queue_;
    std::optional<std::set<std::string>> interesting_;
    std::map<std::string, ApplicationInfo> known_;
    plinthos::StandingLine line_;
    Lifetime lifetime_;
};
