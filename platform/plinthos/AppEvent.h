#pragma once

#include "platform/values/Value.h"

// What the system asks of an app beside opening an address.
struct ApplicationEvent {
    enum class Kind { shortcut, activity, fetch, test };

    Kind kind = Kind::shortcut;
    std::string name;  // the type of a shortcut or an activity; the name of a test
    Dictionary userInfo;

    static void fields(auto& event, auto field) {
        field("kind", event.kind);
        field("name", event.name);
        field("userInfo", event.userInfo);
    }
};

// How the app has dealt with it.
struct ApplicationReport {
    bool succeeded = false;
    std::vector<std::string> lines;  // for a person

    static void fields(auto& report, auto field) {
        field("succeeded", report.succeeded);
        field("lines", report.lines);
    }
};

enum class BackgroundFetchResult { newData, noData, failed };
