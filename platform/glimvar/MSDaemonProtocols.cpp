/*
 * Describes the MSDaemonProtocols interface to kondu in one table, which pairs the C++ methods
 * with Objective-C style selector names.
 */
#include "platform/glimvar/MSDaemonProtocols.h"

#include "platform/kondu/Proxy.h"

// A given name has one colon for each C++ parameter, in the same order, and the reply counts as
// the last one: enqueueAssetCollections takes collections, personID and reply, hence three colons.
// isFetchingChanges is listed without a name although it takes a reply, so there no colon stands
// for it.
KONDU_INTERFACE(glimvar::MSDaemonProtocols, "MSDaemonProtocols",
                (isBusyCompletionBlock, .named("isBusyCompletionBlock:")), (isFetchingChanges),
                (enqueueAssetCollections, .named("enqueueAssetCollections:personID:reply:")),
                (dequeueAssetCollectionWithGUIDs, .named("dequeueAssetCollectionWithGUIDs:personID:reply:")),
                (deleteAssetCollections, .named("deleteAssetCollections:personID:")),
                (serverSideConfigurationForPersonID, .named("serverSideConfigurationForPersonID:reply:")),
                (resetServerStateForPersonID, .named("resetServerStateForPersonID:")),
                (pauseForUUID, .named("pauseForUUID:")), (unpauseForUUID, .named("unpauseForUUID:")),
                (forgetEverythingForPersonID, .named("forgetEverythingForPersonID:")),
                (pollForSubscriptionUpdatesForPersonID, .named("pollForSubscriptionUpdatesForPersonID:")),
                (pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID,
                 .named("pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID:")),
                (retryOutstandingActivities),
                (refreshServerSideConfigurationForPersonID, .named("refreshServerSideConfigurationForPersonID:")),
                (abortAllActivityForPersonID, .named("abortAllActivityForPersonID:")))
