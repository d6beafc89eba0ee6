#pragma once

// What lumend and its clients call things. docs/inside/services.md has the forms of requests and replies.
namespace glimvar {

inline constexpr const char* accessEntitlement = "com.velmar.glimvar.lumend-access";
inline constexpr const char* announcementTopic = "com.velmar.private.ferrix.pictide";

// The second of each pair reaches only a lumend that is running.
inline constexpr const char *kMSKonduServiceName = "com.velmar.glimvar.lumend",
                            *kMSNoWakeKonduServiceName = "com.velmar.glimvar.lumend.nowake";
inline constexpr const char *kMSGAServiceName = "com.velmar.glimvar.lumend.albums",
                            *kMSGANoWakeServiceName = "com.velmar.glimvar.lumend.albums.nowake";

#define GLIMVAR_NAME(name) inline constexpr const char* name = #name;

// Notify names.
GLIMVAR_NAME(kMSIdleStateDidChangeNotification)
GLIMVAR_NAME(kMSServerSideConfigurationDidChangeNotification)
GLIMVAR_NAME(kMSGAStabilizedIdleStateDidChangeNotification)
GLIMVAR_NAME(kMSGAServerSideConfigDidChangeNotification)  // also posted inside lumend

// Notifications inside lumend, and their keys.
GLIMVAR_NAME(kMSServerSideConfigChangedNotification)
GLIMVAR_NAME(kMSSSCCNPersonIDKey)
GLIMVAR_NAME(kMSGAServerSideConfigPersonIDKey)
GLIMVAR_NAME(kMSBatteryPowerMonitorExternalPowerSourceChangedNotification)
GLIMVAR_NAME(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification)
GLIMVAR_NAME(kMSPowerBudgetDidBeginAllowingFileTransferNotification)  // these two have the budget's kMSGAPersonIDKey
GLIMVAR_NAME(kMSPowerBudgetDidEndAllowingFileTransferNotification)

// The keys of the stream's replies.
GLIMVAR_NAME(kMSCKonduReplyRetval)
GLIMVAR_NAME(kMSCKonduReplyError)

// The keys of album requests and their replies.
GLIMVAR_NAME(kMSGAFunctionNameKey)
GLIMVAR_NAME(kMSGAPersonIDKey)
GLIMVAR_NAME(kMSGAAlbumGUIDKey)
GLIMVAR_NAME(kMSGAAlbumKey)
GLIMVAR_NAME(kMSGAAssetCollectionGUIDKey)
GLIMVAR_NAME(kMSGAAssetCollectionGUIDsKey)
GLIMVAR_NAME(kMSGAAssetCollectionsKey)
GLIMVAR_NAME(kMSGAAssetsKey)
GLIMVAR_NAME(kMSGAAssetTypeFlagsKey)
GLIMVAR_NAME(kMSAssetMediaAssetTypeKey)
GLIMVAR_NAME(kMSGAAccessControlGUIDKey)
GLIMVAR_NAME(kMSGASharingRelationshipsKey)
GLIMVAR_NAME(kMSGASharingRelationshipGUIDKey)
GLIMVAR_NAME(kMSGAInvitationGUIDKey)
GLIMVAR_NAME(kMSGAInvitationTokenKey)
GLIMVAR_NAME(kMSGACommentGUIDKey)
GLIMVAR_NAME(kMSGACommentsKey)
GLIMVAR_NAME(kMSGALastViewedDateKey)
GLIMVAR_NAME(kMSGAMoveLastViewedAssetCollectionKey)
GLIMVAR_NAME(kMSGAResetSyncKey)
GLIMVAR_NAME(kMSGAEnabledKey)
GLIMVAR_NAME(kMSGAIsUIForegroundKey)
GLIMVAR_NAME(kMSGAInfoKey)
GLIMVAR_NAME(kMSGARetvalKey)
GLIMVAR_NAME(kMSGAErrorKey)
GLIMVAR_NAME(kMSGAURLExpirationKey)

// The album requests.
GLIMVAR_NAME(kMSGANextActivityDateFn)
GLIMVAR_NAME(kMSGAIsFetchingChangesFn)
GLIMVAR_NAME(kMSGAIsInRetryStateFn)
GLIMVAR_NAME(kMSGARetryOutstandingActivitiesFn)
GLIMVAR_NAME(kMSGARetryOutstandingActivitiesForPersonIDFn)
GLIMVAR_NAME(kMSGACancelActivitiesFn)
GLIMVAR_NAME(kMSGAPushFn)
GLIMVAR_NAME(kMSGAModelAlbumGUIDsFn)
GLIMVAR_NAME(kMSGAModelAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelAccessControlGUIDsFn)
GLIMVAR_NAME(kMSGAModelAccessControlWithGUIDFn)
GLIMVAR_NAME(kMSGAModelInvitationGUIDsFn)
GLIMVAR_NAME(kMSGAModelInvitationWithGUIDFn)
GLIMVAR_NAME(kMSGAModelAssetCollectionGUIDsFn)
GLIMVAR_NAME(kMSGAModelAssetCollectionWithGUIDFn)
GLIMVAR_NAME(kMSGAModelVideoURLForAssetCollectionWithGUIDFn)
GLIMVAR_NAME(kMSGAModelVideoURLsForAssetCollectionWithGUIDFn)
GLIMVAR_NAME(kMSGAModelIsAssetCollectionMarkedAsViewedFn)
GLIMVAR_NAME(kMSGAModelCommentGUIDsFn)
GLIMVAR_NAME(kMSGAModelCommentWithGUIDFn)
GLIMVAR_NAME(kMSGAModelServerSideConfigFn)
GLIMVAR_NAME(kMSGAModelRefreshFn)
GLIMVAR_NAME(kMSGAModelRefreshContentOfAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelRefreshAccessControlListOfAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelRefreshCommentsForAssetCollectionWithGUIDFn)
GLIMVAR_NAME(kMSGAModelAddAlbumFn)
GLIMVAR_NAME(kMSGAModelModifyAlbumMetadataFn)
GLIMVAR_NAME(kMSGAModelDeleteAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelMarkAlbumGUIDAsViewedFn)
GLIMVAR_NAME(kMSGAModelSubscribeToAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelUnsubscribeFromAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelMarkAsSpamInvitationWithGUIDFn)
GLIMVAR_NAME(kMSGAModelMarkAsSpamAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelMarkAsSpamInvitationWithTokenFn)
GLIMVAR_NAME(kMSGAModelAcceptInvitationWithTokenFn)
GLIMVAR_NAME(kMSGAModelAcceptInvitationWithGUIDFn)
GLIMVAR_NAME(kMSGAModelRejectInvitationWithGUIDFn)
GLIMVAR_NAME(kMSGAModelAddAccessControlsFn)
GLIMVAR_NAME(kMSGAModelRemoveAccessControlEntryWithGUIDFn)
GLIMVAR_NAME(kMSGAModelAddAssetCollectionsFn)
GLIMVAR_NAME(kMSGAModelDeleteAssetCollectionWithGUIDFn)
GLIMVAR_NAME(kMSGAModelDeleteAssetCollectionsWithGUIDsFn)
GLIMVAR_NAME(kMSGAModelMarkCommentsForAssetCollectionWithGUIDAsViewedFn)
GLIMVAR_NAME(kMSGAModelAddCommentsToAssetCollectionWithGUIDFn)
GLIMVAR_NAME(kMSGAModelDeleteCommentWithGUIDFn)
GLIMVAR_NAME(kMSGAModelRetrieveAssetsInAlbumWithGUIDFn)
GLIMVAR_NAME(kMSGAModelRetrieveAssetsFromAssetCollectionsWithGUIDs)
GLIMVAR_NAME(kMSGAModelForgetEverythingFn)
GLIMVAR_NAME(kMSGASetIsUIForegroundFn)
GLIMVAR_NAME(kMSGAModelIsBusyFn)
GLIMVAR_NAME(kMSGAModelAssetsInDownloadQueueCountFn)
GLIMVAR_NAME(kMSGAModelActivityIsThrottledByLackOfDiskSpaceFn)
GLIMVAR_NAME(kMSGASetFocusAlbumFn)
GLIMVAR_NAME(kMSGAModelSetFocusAssetCollectionGUIDFn)
GLIMVAR_NAME(kMSGAModelSetPublicAccessEnabledFn)
GLIMVAR_NAME(kMSGAModelSetMultipleContributorsEnabledFn)

#undef GLIMVAR_NAME

}  // namespace glimvar
