#pragma once

#include "platform/kondu/Interface.h"
#include "platform/plinthos/AppEvent.h"
#include "platform/plinthos/RemoteAlert.h"
#include "platform/plinthos/Screen.h"

namespace plinthos {

// For those with the viewerEntitlement. A reply comes behind the changes that the call has caused.
struct ViewerRequests {
    static constexpr const char* service = "com.velmar.plinthos.viewer";
    using Done = kondu::Reply<Error>;
    using Listed = kondu::Reply<std::vector<Dictionary>, Error>;

    virtual ~ViewerRequests() = default;

    virtual void watch(Done done) = 0;  // the connection's ScreenObserver hears the whole screen, then its changes
    virtual void act(screen::LayerNumber layer, screen::Action action, Done done) = 0;
    virtual void pressHomeButton(Done done) = 0;
    virtual void touch(Done done) = 0;
    virtual void closeWindow(Done done) = 0;

    // Each with "number", "service", "class", "state", "requester", "userInfo" and "options".
    virtual void alerts(Listed listed) = 0;
    virtual void dismissAlert(std::optional<std::uint64_t> number, Done done) = 0;  // without a number: the top one
    // An alert that belongs to nobody. Answers when it is up, or has to wait.
    virtual void showAlert(PLSRemoteAlertDefinition definition, Dictionary userInfo, Done done) = 0;

    // Each with "number", "bundle", "identifier", "category", "title", "subtitle", "body", "userInfo" and "open".
    virtual void notifications(Listed listed) = 0;
    virtual void openNotification(std::uint64_t number, Done done) = 0;
    virtual void dismissNotification(std::uint64_t number, Done done) = 0;

    virtual void openedURLs(kondu::Reply<std::vector<std::string>, Error> reply) = 0;
    virtual void suspendProgram(std::string bundleIdentifier, int process, Done done) = 0;

    // A fetch leaves the app where it is, or launches it into the background; all else brings it to the front.
    virtual void sendToApplication(std::string bundleIdentifier, ApplicationEvent event,
                                   kondu::Reply<ApplicationReport, Error> reply) = 0;
    virtual void openNotificationSettings(std::string bundleIdentifier, Done done) = 0;  // for its newest one
    virtual void pressSideButtonTwice(Done done) = 0;
};

struct ScreenObserver {
    virtual ~ScreenObserver() = default;
    virtual void screenChanged(screen::ScreenChange change) = 0;
};

}  // namespace plinthos

template <>
const kondu::Interface& kondu::interfaceOf<plinthos::ViewerRequests>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::ScreenObserver>();
