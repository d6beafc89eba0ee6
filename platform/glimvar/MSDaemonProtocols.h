/*
 * Declares what a client can ask of the photo stream's daemon, as an abstract class. The
 * questions, and the two calls that enqueue and dequeue collections, take a reply as their last
 * parameter. The other calls return nothing, so their caller hears of no failure. Work is
 * addressed by person ID, while pausing goes by UUID.
 */
#pragma once

#include "platform/glimvar/Item.h"
#include "platform/kondu/Interface.h"

namespace glimvar {

// What lumend answers for the photo stream. A dictionary has kMSCKonduReplyRetval, and on failure kMSCKonduReplyError.
struct MSDaemonProtocols {
    using Answer = kondu::Reply<Dictionary, Error>;

    virtual ~MSDaemonProtocols() = default;
    virtual void isBusyCompletionBlock(kondu::Reply<bool, Error> reply) = 0;
    virtual void isFetchingChanges(kondu::Reply<bool, Error> reply) = 0;
    virtual void enqueueAssetCollections(std::vector<Item> collections, std::string personID, Answer reply) = 0;
    virtual void dequeueAssetCollectionWithGUIDs(std::vector<std::string> GUIDs, std::string personID,
                                                 Answer reply) = 0;
    virtual void deleteAssetCollections(std::vector<Item> collections, std::string personID) = 0;
    virtual void serverSideConfigurationForPersonID(std::string personID, Answer reply) = 0;
    virtual void resetServerStateForPersonID(std::string personID) = 0;
    virtual void pauseForUUID(Uuid uuid) = 0;
    virtual void unpauseForUUID(Uuid uuid) = 0;
    // Here alone the person ID may be absent, so an implementation has to handle nullopt.
    virtual void forgetEverythingForPersonID(std::optional<std::string> personID) = 0;
    virtual void pollForSubscriptionUpdatesForPersonID(std::string personID) = 0;
    virtual void pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(std::string personID) = 0;
    virtual void retryOutstandingActivities() = 0;
    virtual void refreshServerSideConfigurationForPersonID(std::string personID) = 0;
    virtual void abortAllActivityForPersonID(std::string personID) = 0;
};

}  // namespace glimvar

// Declared beside the type, because a specialization must be declared before any use that would
// instantiate the template implicitly.
template <>
const kondu::Interface& kondu::interfaceOf<glimvar::MSDaemonProtocols>();
