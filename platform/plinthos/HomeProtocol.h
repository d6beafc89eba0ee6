#pragma once

#include "platform/alerts/UserAlerts.h"
#include "platform/kondu/Interface.h"
#include "platform/plinthos/AppState.h"
#include "platform/plinthos/RemoteAlert.h"

// What programs ask of the home process. Whatever a call puts on the screen goes with its connection, so each has a
// connection of its own, and closing that takes it back.
namespace plinthos {

// For every program.
struct HomeRequests {
    static constexpr const char* service = "com.velmar.plinthos";

    virtual ~HomeRequests() = default;
    virtual void isAlive(kondu::Reply<Error> reply) = 0;
    virtual void requestPasscodeUnlock(kondu::Reply<Error> reply) = 0;  // no error: the passcode was given
    virtual void launchApplication(std::string bundleIdentifier, LaunchInto where, kondu::Reply<Error> reply) = 0;
    virtual void openURL(std::string bundleIdentifier, std::string url, kondu::Reply<Error> reply) = 0;
    virtual void applications(kondu::Reply<std::vector<ApplicationInfo>, Error> reply) = 0;
    virtual void watchApplications() = 0;  // the connection's ApplicationObserver hears the states, then the changes
};

struct ApplicationObserver {
    virtual ~ApplicationObserver() = default;
    virtual void applicationChanged(ApplicationInfo info) = 0;
};

// For those with the alertsEntitlement.
struct AlertRequests {
    static constexpr const char* service = "com.velmar.plinthos.alerts";

    virtual ~AlertRequests() = default;
    // The connection exports a RemoteAlertObserver.
    virtual void raiseRemoteAlert(PLSRemoteAlertDefinition definition, PLSRemoteAlertConfigurationContext context,
                                  kondu::Reply<Error> ended) = 0;
    virtual void showUserAlert(UserAlert alert, kondu::Reply<UserAlert::Answer, Error> answered) = 0;
};

struct RemoteAlertObserver {
    virtual ~RemoteAlertObserver() = default;
    virtual void activated() = 0;
    virtual void deactivated() = 0;
};

}  // namespace plinthos

template <>
const kondu::Interface& kondu::interfaceOf<plinthos::HomeRequests>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::ApplicationObserver>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::AlertRequests>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::RemoteAlertObserver>();
