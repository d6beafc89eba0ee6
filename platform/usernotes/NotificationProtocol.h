#pragma once

#include "platform/plinthos/GuestProtocol.h"
#include "platform/usernotes/UserNotification.h"

namespace usernotes {

// Served by the home process to those with plinthos::notificationsEntitlement. A connection is one centre.
struct CenterRequests {
    static constexpr const char* service = "com.velmar.plinthos.notifications";

    virtual ~CenterRequests() = default;
    virtual void attach(std::string bundleIdentifier) = 0;  // first; the connection exports a CenterObserver
    virtual void add(NotificationRequest request, kondu::Reply<Error> reply) = 0;
    virtual void replace(NotificationRequest request, kondu::Reply<Error> reply) = 0;  // only one that is there
    virtual void remove(std::optional<std::vector<std::string>> identifiers) = 0;      // nothing: all
    virtual void delivered(kondu::Reply<std::vector<NotificationRequest>, Error> reply) = 0;
};

// Each centre of a bundle hears the end of each of its notifications, in one of these ways.
struct CenterObserver {
    virtual ~CenterObserver() = default;
    virtual void responded(NotificationResponse response) = 0;
    virtual void removed(std::string identifier) = 0;
};

std::string extensionService(std::string_view category);

struct ExtensionHost : plinthos::SceneHost {
    virtual void setPreferredHeight(double points) = 0;
    virtual void setActions(std::vector<NotificationAction> actions) = 0;
    virtual void dismiss() = 0;
};

struct ExtensionGuest : plinthos::SceneGuest {
    virtual void receive(NotificationRequest request) = 0;  // the first one makes the view appear
    virtual void respond(NotificationResponse response, kondu::Reply<NotificationResponseOption, Error> reply) = 0;
};

}  // namespace usernotes

template <>
const kondu::Interface& kondu::interfaceOf<usernotes::CenterRequests>();
template <>
const kondu::Interface& kondu::interfaceOf<usernotes::CenterObserver>();
template <>
const kondu::Interface& kondu::interfaceOf<usernotes::ExtensionHost>();
template <>
const kondu::Interface& kondu::interfaceOf<usernotes::ExtensionGuest>();
