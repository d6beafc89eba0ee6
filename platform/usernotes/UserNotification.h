#pragma once

#include "platform/values/Value.h"

// The identifiers of the two responses that every notification has.
inline constexpr const char* kNotificationDefaultAction = "com.velmar.usernotes.default-action";
inline constexpr const char* kNotificationDismissAction = "com.velmar.usernotes.dismiss-action";
// Between the home process and a centre: the user wants the settings for a notification, which stays.
inline constexpr const char* kNotificationSettingsAction = "com.velmar.usernotes.settings-action";

struct NotificationAction {
    std::string identifier, title;
    bool authenticationRequired = false;  // a locked device asks for its passcode first

    static void fields(auto& action, auto field) {
        field("identifier", action.identifier);
        field("title", action.title);
        field("authenticationRequired", action.authenticationRequired);
    }
};

struct NotificationContent {
    std::string title, subtitle, body;
    std::string categoryIdentifier;  // names the extension that opens it
    Dictionary userInfo;
    std::vector<NotificationAction> actions;
    bool suppressesDefaultAction = false;  // where no extension opens it, opening does nothing
    std::optional<int> soundAlertType;
    std::string threadIdentifier;  // an open extension also gets the further notifications of its thread

    static void fields(auto& content, auto field) {
        field("title", content.title);
        field("subtitle", content.subtitle);
        field("body", content.body);
        field("categoryIdentifier", content.categoryIdentifier);
        field("userInfo", content.userInfo);
        field("actions", content.actions);
        field("suppressesDefaultAction", content.suppressesDefaultAction);
        field("soundAlertType", content.soundAlertType);
        field("threadIdentifier", content.threadIdentifier);
    }
};

// A notification. It is delivered as soon as it is added.
struct NotificationRequest {
    std::string identifier;
    NotificationContent content;

    static void fields(auto& request, auto field) {
        field("identifier", request.identifier);
        field("content", request.content);
    }
};

struct NotificationResponse {
    NotificationRequest request;
    std::string actionIdentifier;

    static void fields(auto& response, auto field) {
        field("request", response.request);
        field("actionIdentifier", response.actionIdentifier);
    }
};

// How an extension's answer to a response ends.
enum class NotificationResponseOption {
    stay,
    dismiss,            // the poster hears the dismiss action
    dismissAndForward,  // the poster hears the response
};
