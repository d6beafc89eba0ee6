/*
 * Chooses between a production and a development push connection for the signed-in person, and
 * moves the topic to the chosen one. A caller first asks updatePushNotificationTopics which
 * connection is wanted and then passes it to listenOn with a delegate. With nobody signed in, both
 * connections lose their topics and there is nothing to listen on.
 */
#include "lumend/PushLine.h"

#include "platform/glimvar/Person.h"
#include "platform/queues/Program.h"

PushLine::PushLine(const std::string& portPrefix, std::string topic)
    : topic(std::move(topic)),
      prodPXSConnection_(PXSEnvironmentProduction, portPrefix + ".push-prod", Program::current().mainQueue),
      devPXSConnection_(PXSEnvironmentDevelopment, portPrefix + ".push-dev", Program::current().mainQueue) {}

PXSConnection* PushLine::updatePushNotificationTopics() {
    const std::string personID = glimvar::signedInPersonID();
    glimvar::glimvarLog.debug("PersonIDs waiting for push: %@", personID);
    // This only picks a connection; the topics stay as they are until listenOn gets the result.
    if (!personID.empty())
        return glimvar::personIDUsesProductionPushEnvironment(personID) ? &prodPXSConnection_ : &devPXSConnection_;
    glimvar::glimvarLog.info("Not listening to push notifications.");
    prodPXSConnection_.setEnabledTopics({});
    devPXSConnection_.setEnabledTopics({});
    return nullptr;
}

// A topic that is left on the other one would have pushes wait there for ever, and start the program again and again.
void PushLine::listenOn(PXSConnection& connection, PXSConnectionDelegate& delegate) {
    connection.setDelegate(&delegate);
    connection.setEnabledTopics({topic});
    (isProduction(connection) ? devPXSConnection_ : prodPXSConnection_).setEnabledTopics({});
    Program::current().shared<PushToken>()->value = connection.publicToken();
}

void PushLine::close() {
    // Only the delegates go; unlike after a sign-out, the topics stay enabled.
    prodPXSConnection_.setDelegate(nullptr);
    devPXSConnection_.setDelegate(nullptr);
}
