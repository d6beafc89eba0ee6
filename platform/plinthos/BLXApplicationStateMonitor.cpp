#include "platform/plinthos/BLXApplicationStateMonitor.h"

#include <algorithm>

#include "platform/plinthos/HomeProcess.h"

using plinthos::HomeRequests;

BLXApplicationStateMonitor::BLXApplicationStateMonitor(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      line_(
          HomeRequests::service, queue_,
          [this](kondu::Connection& connection) {
              connection.exportObject<ApplicationObserver>(plinthos::unowned<ApplicationObserver>(*this));
              connection.remote<HomeRequests>()->watchApplications();
          },
          [this] { homeProcessEnded(); }) {}

void BLXApplicationStateMonitor::updateInterestedBundleIDs(std::set<std::string> bundleIdentifiers) {
    queue_->assertCurrent();
    interesting_ = std::move(bundleIdentifiers);
}

void BLXApplicationStateMonitor::applicationInfoForApplication(std::string bundleIdentifier, Answered answered) {
    find([=](const ApplicationInfo& info) { return info.bundleIdentifier == bundleIdentifier; }, {bundleIdentifier},
         std::move(answered));
}

void BLXApplicationStateMonitor::applicationInfoForPID(int process, Answered answered) {
    find([=](const ApplicationInfo& info) { return process != 0 && info.process == process; }, {.process = process},
         std::move(answered));
}

void BLXApplicationStateMonitor::applications(std::function<void(std::vector<ApplicationInfo>)> answered) {
    auto answer = lifetime_.guard([answered](std::vector<ApplicationInfo> all, const Error&) { answered(all); });
    if (const auto connection = line_.ifRunning())
        connection->remote<HomeRequests>()->applications(answer);
    else
        queue_->async([answer]() mutable { answer(std::vector<ApplicationInfo>(), Error()); });
}

void BLXApplicationStateMonitor::find(std::function<bool(const ApplicationInfo&)> matches, ApplicationInfo otherwise,
                                      Answered answered) {
    applications([=](const std::vector<ApplicationInfo>& all) {
        const auto found = std::ranges::find_if(all, matches);
        answered(found == all.end() ? otherwise : *found);
    });
}

void BLXApplicationStateMonitor::applicationChanged(ApplicationInfo info) {
    if (info.state == ApplicationInfo::State::gone)
        known_.erase(info.bundleIdentifier);
    else
        known_[info.bundleIdentifier] = info;
    if (const auto tell = handler; tell && (!interesting_ || interesting_->contains(info.bundleIdentifier))) tell(info);
}

void BLXApplicationStateMonitor::homeProcessEnded() {
    auto report = lifetime_.guard([this](const ApplicationInfo& info) { applicationChanged(info); });
    for (const auto& [identifier, info] : std::exchange(known_, {})) report(ApplicationInfo{identifier, info.process});
}
