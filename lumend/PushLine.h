#pragma once

#include "platform/push/PXSConnection.h"

// One adapter's two push connections, of which the one that its person uses has the topic. Lives on the main queue.
class PushLine {
public:
    PushLine(const std::string& portPrefix, std::string topic);

    // Which connection is wanted; nullptr when nobody waits for a push, and then neither has a topic any more.
    PXSConnection* updatePushNotificationTopics();
    void listenOn(PXSConnection& connection, PXSConnectionDelegate& delegate);
    void close();  // pushes wait from now on

    bool isProduction(const PXSConnection& connection) const { return &connection == &prodPXSConnection_; }
    const char* nameOf(const PXSConnection& connection) const { return isProduction(connection) ? "Prod" : "Dev"; }

    const std::string topic;

private:
    PXSConnection prodPXSConnection_, devPXSConnection_;
};

// The one token of both adapters: `Program::shared<PushToken>()`.
struct PushToken {
    std::optional<std::string> value;
};
