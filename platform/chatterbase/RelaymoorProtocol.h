#pragma once

#include "platform/values/RecordFields.h"

// What the messaging daemon and Postwright say to each other; docs/inside/messaging-daemon.md has the requests.

inline constexpr const char* postwrightServiceName = "com.velmar.relaymoor.Postwright";
inline constexpr const char* relaymoorEntitlement = "com.velmar.private.chattercore.relaymoor";

// The keys of a reply. Under the first three lie entries by the GUID of their message.
inline constexpr const char* RelaymoorRoutingDictionaryKey = "RelaymoorRoutingDictionaryKey";
inline constexpr const char* RelaymoorExpireStateDictionaryKey = "RelaymoorExpireStateDictionaryKey";
inline constexpr const char* RelaymoorWatchdogDictionaryKey = "RelaymoorWatchdogDictionaryKey";
inline constexpr const char* RelaymoorCallbackIntervalKey = "RelaymoorCallbackIntervalKey";  // whole seconds

struct RouteEntry {
    std::string service;
    std::int32_t extraFlags = 0;
    bool updatesDowngradeProperties = false;

    static void fields(auto& entry, auto field) {
        field("RelaymoorServiceKey", entry.service);
        field("RelaymoorFlagsKey", entry.extraFlags);
        field("RelaymoorUpdateDowngradePropertiesKey", entry.updatesDowngradeProperties);
    }
};

struct ExpireEntry {
    std::int64_t state = 0;
    bool shouldDelete = false;

    static void fields(auto& entry, auto field) {
        field("RelaymoorExpireStateKey", entry.state);
        field("RelaymoorExpireStateShouldDeleteKey", entry.shouldDelete);
    }
};

struct WatchdogEntry {
    bool shouldFailSend = false;

    static void fields(auto& entry, auto field) { field("RelaymoorWatchdogShouldFailSendKey", entry.shouldFailSend); }
};
