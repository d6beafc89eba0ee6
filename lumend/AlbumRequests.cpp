/*
 * Serves album-sharing requests by looking up their function name in a static table whose rows
 * hold one of four kinds of function pointer. Given wraps the incoming message and reads its
 * arguments with defaults, so the rows need no checks for missing keys. Commands and questions run
 * on the calling queue and are answered as soon as they return. Queries get a person's model there
 * but read it on the engine's work queue, and specials reply by themselves, at once or from a
 * callback. Results and errors become reply dictionaries in resultReply.
 */
#include "lumend/AlbumRequests.h"

#include <algorithm>

#include "platform/urls/Urls.h"

using namespace glimvar;

namespace {

using Kind = Item::Kind;
using Texts = std::vector<std::string>;

// A request's arguments. One that is missing, or of another kind, is empty.
struct Given : kondu::Message {
    std::string text(const char* key) const { return body.get(key, ""); }
    Texts texts(const char* key) const { return textsIn(body.at(key)); }
    bool flag(const char* key) const { return body.get(key, false); }
    // A missing dictionary is decoded as an empty one, so the caller still gets an Item, with
    // whatever fields decoding nothing leaves it.
    Item object(const char* key) const { return recordFields::decode<Item>(body.get(key, Dictionary())); }
    template <class T = Item>
    std::vector<T> list(const char* key) const {
        std::vector<T> objects;
        // An element that is no dictionary is decoded from an empty one instead of being skipped.
        // Three elements with a number in the middle still give three objects, and the positions
        // stay the same.
        for (const Value& value : body.get(key, Array()))
            objects.push_back(recordFields::decode<T>(value.to<Dictionary>().value_or(Dictionary())));
        return objects;
    }

    std::string person() const { return text(kMSGAPersonIDKey); }
    std::string album() const { return text(kMSGAAlbumGUIDKey); }
    // What is called a photo here is an asset collection: the rows look this GUID up as
    // Kind::collection.
    std::string photo() const { return text(kMSGAAssetCollectionGUIDKey); }
    std::string invitation() const { return text(kMSGAInvitationGUIDKey); }
    std::string token() const { return text(kMSGAInvitationTokenKey); }
};

using AlbumEngine = MSQuolmAlbumConveyDaemon;
using In = const Given&;

// The forms of a row, by where it runs and how it is answered.
using Command = void (*)(AlbumEngine&, In);              // main queue; empty, right after it
using Question = Value (*)(AlbumEngine&, In);            // main queue; its result
using Query = Result<Value> (*)(const Model&, In);       // work queue; its result or its error
using Special = void (*)(MSMSGAServiceConnection&, In);  // main queue; it answers by itself

// The signature of a function picks its alternative in the variant, because a lambda without
// captures converts only to a pointer with the same parameters and return type. A lambda on the
// engine that returns nothing is therefore a Command, and one that returns Value is a Question.
// Changing a row's return type changes how it is answered.
struct Row {
    std::string_view name;
    std::variant<Command, Question, Query, Special> operation;
};

// There are three outcomes: an error goes under the error key, a null value gives an empty
// dictionary, and anything else goes under the return value key. A null result thus looks to the
// client just like the empty reply to a command.
Dictionary resultReply(const Result<Value>& result) {
    if (!result) return {{kMSGAErrorKey, archive(result.error())}};
    return result->isNull() ? Dictionary() : Dictionary{{kMSGARetvalKey, *result}};
}

AlbumEngine::Finished replyWithError(In in) {
    // The capture copies the whole request, although the parameter is a reference. The original is
    // a local of serveAlbumRequest and may be gone when the engine calls back.
    return [in](const Error& error) { in.reply(error ? resultReply(error) : Dictionary()); };
}

// With no GUIDs the value is an empty array.
Result<Value> listOf(const Texts& GUIDs) { return Value(toArray(GUIDs)); }

// An object that is not found, or is of another kind, is no error: it gives a null value and so an
// empty reply.
Result<Value> objectOf(const Model& model, const std::string& GUID, Kind kind) {
    const std::optional<Item> object = model.find(GUID, kind);
    return object ? Value(recordFields::encode(*object)) : Value();
}

Result<Value> invitationWithGUID(const Model& model, In in) {
    // This first lookup accepts an object of any kind, and objectOf then asks again for
    // Kind::access. The reply holds an entry only if it is the person's own and still open; once
    // accepted, it is answered with null like an unknown GUID.
    const Item entry = model.find(in.invitation()).value_or(Item());
    return entry.isMine && !entry.isAccepted ? objectOf(model, entry.GUID, Kind::access) : Value();
}

// Collects the assets of one type that have a path. Given a video without a path, a video at /a
// and an asset of another type at /b, asking for videos gives the URL of /a alone.
Result<Array> videoURLs(const Model& model, In in, int type) {
    Array urls;
    for (const MSAsset& asset : model.find(in.photo()).value_or(Item()).assets)
        if (asset.type == type && !asset.path.empty()) urls.push_back(fileURLForPath(asset.path));
    // An empty list becomes an error here, so a successful result holds at least one URL. videoURL
    // depends on that when it takes the first element.
    if (urls.empty()) return posixError(posix::noSuchFile, "there is no such video on this device");
    return urls;
}

Result<Value> videoURL(const Model& model, In in) { return TRY(videoURLs(model, in, MSAsset::video)).front(); }
Result<Value> videoURLsOfType(const Model& model, In in) {
    // Without a type in the request the plain video type is used, which gives the same list that
    // videoURL takes its first element from.
    return Value(TRY(videoURLs(model, in, in.body.get(kMSAssetMediaAssetTypeKey, int{MSAsset::video}))));
}

// Writes one text to both the log and the reply, so an error seen by a client can be found in the
// log word for word.
void replyThatPersonIsImproper(MSMSGAServiceConnection& connection, In in) {
    const std::string text = formatText("%@: Failed to properly decode personID from incoming message in %@",
                                        connection, in.text(kMSGAFunctionNameKey));
    lumendLog.error("%{public}@", text);
    in.reply({{kMSGAErrorKey, archive(Error{"AlbumConveyDaemon", 0, text})}});
}

void retryForPerson(MSMSGAServiceConnection& connection, In in) {
    // The type is checked as well as the presence, since person() would turn a number or a missing
    // key into an empty string and hide the mistake.
    if (!in.body.find<std::string>(kMSGAPersonIDKey)) return replyThatPersonIsImproper(connection, in);
    // A person who is not enabled causes no retry but gets the same empty reply. The retry itself
    // takes no person: it concerns the engine as a whole.
    if (isEnabled(in.person())) connection.engine.retryOutstandingActivities();
    in.reply({});
}

// Only a missing key means everybody.
void forgetEverything(MSMSGAServiceConnection& connection, In in) {
    const std::optional<std::string> personID = in.body.at(kMSGAPersonIDKey).to<std::string>();
    // A value that is no string converts to nothing, just as a missing key does. Without this test
    // such a request would reach the engine as a wish to forget everybody.
    if (!personID && in.body.contains(kMSGAPersonIDKey)) return replyThatPersonIsImproper(connection, in);
    connection.engine.forgetEverything(personID);
    in.reply({});
}

// Busy meanwhile, or lumend might end within that second.
void refreshSoon(AlbumEngine& engine, In in) {
    engine.retainBusy();
    // The flag and the person are copied out now because the request does not live until the task
    // runs. The engine is held by reference and has to outlive that second. As this is a command,
    // the client has its reply before the refresh begins.
    Program::current().mainQueue->after(1s, [&engine, resets = in.flag(kMSGAResetSyncKey), personID = in.person()] {
        engine.refreshResetSync(resets, personID);
        // This balances retainBusy and comes after the refresh, so the engine is still held busy
        // while the refresh is being started.
        engine.releaseBusy();
    });
}

// Reads only the reset flag and the person, so rows that name an album or a photo can share it.
void refreshNow(AlbumEngine& engine, In in) { engine.refreshResetSync(in.flag(kMSGAResetSyncKey), in.person()); }

void acceptInvitationWithToken(MSMSGAServiceConnection& connection, In in) {
    connection.engine.acceptInvitationWithToken(
        in.token(), in.person(), [in](const std::optional<Dictionary>& info, const Error& error) {
            // Info decides the case: if it is there, it goes under its own key and not under the
            // return value key. Otherwise the reply is built from the error.
            in.reply(info ? Dictionary{{kMSGAInfoKey, *info}} : resultReply(error));
        });
}

// A failed mark ends in the log only. The rows that use this are commands, so their clients get an
// empty reply either way.
void logUnlessMarked(const Result<void>& marked) {
    if (!marked) lumendLog.error("Nothing is marked as viewed: %{public}@", marked.error());
}

void markAlbumAsViewed(AlbumEngine& engine, In in) {
    // One model serves both marks, so they concern the same person. The second does not depend on
    // the first: a failure with the album still lets the collections be marked if the flag asks
    // for it.
    const Model model = engine.modelForPersonID(in.person());
    logUnlessMarked(model.markAlbumViewed(in.album()));
    if (in.flag(kMSGAMoveLastViewedAssetCollectionKey)) logUnlessMarked(model.markCollectionsViewed(in.album()));
}

void retrieveAssets(AlbumEngine& engine, In in) {
    // Each asset brings its own type, so each needs a separate call with a list of one GUID. Two
    // assets of different types in one collection give two calls with the same GUID.
    for (const MSAsset& asset : in.list<MSAsset>(kMSGAAssetsKey))
        engine.retrieveAssetsInAssetCollectionsWithGUIDs({asset.assetCollectionGUID}, asset.type, in.person());
}

Value isBusy(AlbumEngine& engine, In) {
    lumendLog.debug("%{public}@: Daemon busy: %d", engine, engine.stabilizedIsBusy());
    return engine.stabilizedIsBusy();
}

// clang-format off
const Row albumRequestRows[] = {
    {kMSGANextActivityDateFn, [](AlbumEngine& e, In) { const auto date = e.nextActivityDate(); return date ? Value(*date) : Value(); }},
    {kMSGAIsFetchingChangesFn, [](AlbumEngine& e, In) { return Value(e.isFetchingChanges()); }},
    {kMSGAIsInRetryStateFn, [](AlbumEngine& e, In) { return Value(e.isInRetryState()); }},
    {kMSGARetryOutstandingActivitiesFn, [](AlbumEngine& e, In) { e.retryOutstandingActivities(); }},
    {kMSGARetryOutstandingActivitiesForPersonIDFn, retryForPerson},
    {kMSGACancelActivitiesFn, [](AlbumEngine& e, In in) { e.cancelActivitiesForPersonID(in.person()); }},
    {kMSGAPushFn, [](AlbumEngine& e, In in) { e.pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(in.person()); }},

    {kMSGAModelAlbumGUIDsFn, [](const Model& m, In) { return listOf(m.albumGUIDs()); }},
    {kMSGAModelAlbumWithGUIDFn, [](const Model& m, In in) { return objectOf(m, in.album(), Kind::album); }},
    {kMSGAModelAccessControlGUIDsFn, [](const Model& m, In in) { return listOf(m.GUIDsIn(in.album(), Kind::access)); }},
    {kMSGAModelAccessControlWithGUIDFn, [](const Model& m, In in) { return objectOf(m, in.text(kMSGAAccessControlGUIDKey), Kind::access); }},
    {kMSGAModelInvitationGUIDsFn, [](const Model& m, In) { return listOf(m.invitationGUIDs()); }},
    {kMSGAModelInvitationWithGUIDFn, invitationWithGUID},
    {kMSGAModelAssetCollectionGUIDsFn, [](const Model& m, In in) { return listOf(m.GUIDsIn(in.album(), Kind::collection)); }},
    {kMSGAModelAssetCollectionWithGUIDFn, [](const Model& m, In in) { return objectOf(m, in.photo(), Kind::collection); }},
    {kMSGAModelVideoURLForAssetCollectionWithGUIDFn, videoURL},
    {kMSGAModelVideoURLsForAssetCollectionWithGUIDFn, videoURLsOfType},
    // Its name says the opposite.
    {kMSGAModelIsAssetCollectionMarkedAsViewedFn, [](AlbumEngine& e, In in) { return Value(e.modelForPersonID(in.person()).find(in.photo(), Kind::collection).value_or(Item()).isUnviewed); }},
    {kMSGAModelCommentGUIDsFn, [](const Model& m, In in) { return listOf(m.commentGUIDs(in.photo())); }},
    {kMSGAModelCommentWithGUIDFn, [](const Model& m, In in) { return objectOf(m, in.text(kMSGACommentGUIDKey), Kind::comment); }},

    {kMSGAModelServerSideConfigFn, [](AlbumEngine& e, In in) { const auto found = e.serverSideConfigurationForPersonID(in.person()); return found ? Value(*found) : Value(); }},
    {kMSGAModelRefreshFn, refreshSoon},
    {kMSGAModelRefreshContentOfAlbumWithGUIDFn, refreshNow},
    {kMSGAModelRefreshAccessControlListOfAlbumWithGUIDFn, [](AlbumEngine& e, In in) { e.refreshResetSync(false, in.person()); }},
    {kMSGAModelRefreshCommentsForAssetCollectionWithGUIDFn, refreshNow},
    {kMSGAModelAddAlbumFn, [](AlbumEngine& e, In in) { e.addAlbum(in.object(kMSGAAlbumKey), in.person()); }},
    {kMSGAModelModifyAlbumMetadataFn, [](AlbumEngine& e, In in) { e.modifyAlbumMetadata(in.object(kMSGAAlbumKey), in.person()); }},
    {kMSGAModelDeleteAlbumWithGUIDFn, [](AlbumEngine& e, In in) { e.deleteObjects(Kind::album, {in.album()}, in.person()); }},
    {kMSGAModelMarkAlbumGUIDAsViewedFn, markAlbumAsViewed},
    {kMSGAModelSubscribeToAlbumWithGUIDFn, [](AlbumEngine& e, In in) { e.acceptInvitation(in.album(), in.person()); }},
    {kMSGAModelUnsubscribeFromAlbumWithGUIDFn, [](AlbumEngine& e, In in) { e.leaveOrReject(in.album(), in.person()); }},
    {kMSGAModelMarkAsSpamInvitationWithGUIDFn, [](AlbumEngine& e, In in) { e.markAsSpam(in.invitation(), in.person()); }},
    {kMSGAModelMarkAsSpamAlbumWithGUIDFn, [](AlbumEngine& e, In in) { e.markAsSpam(in.album(), in.person()); }},
    {kMSGAModelMarkAsSpamInvitationWithTokenFn, [](AlbumEngine& e, In in) { e.markAsSpamInvitationWithToken(in.token(), in.person()); }},
    {kMSGAModelAcceptInvitationWithTokenFn, acceptInvitationWithToken},
    {kMSGAModelAcceptInvitationWithGUIDFn, [](AlbumEngine& e, In in) { e.acceptInvitation(in.invitation(), in.person()); }},
    {kMSGAModelRejectInvitationWithGUIDFn, [](AlbumEngine& e, In in) { e.leaveOrReject(in.invitation(), in.person()); }},
    {kMSGAModelAddAccessControlsFn, [](AlbumEngine& e, In in) { e.addAccessControlEntries(in.list(kMSGASharingRelationshipsKey), in.album(), in.person()); }},
    {kMSGAModelRemoveAccessControlEntryWithGUIDFn, [](AlbumEngine& e, In in) { e.deleteObjects(Kind::access, {in.text(kMSGASharingRelationshipGUIDKey)}, in.person()); }},
    {kMSGAModelAddAssetCollectionsFn, [](AlbumEngine& e, In in) { e.addAssetCollections(in.list(kMSGAAssetCollectionsKey), in.album(), in.person()); }},
    {kMSGAModelDeleteAssetCollectionWithGUIDFn, [](AlbumEngine& e, In in) { e.deleteObjects(Kind::collection, {in.photo()}, in.person()); }},
    {kMSGAModelDeleteAssetCollectionsWithGUIDsFn, [](AlbumEngine& e, In in) { e.deleteObjects(Kind::collection, in.texts(kMSGAAssetCollectionGUIDsKey), in.person()); }},
    {kMSGAModelMarkCommentsForAssetCollectionWithGUIDAsViewedFn, [](AlbumEngine& e, In in) { logUnlessMarked(e.modelForPersonID(in.person()).markCommentsViewed(in.photo(), in.body.at(kMSGALastViewedDateKey).to<Date>())); }},
    {kMSGAModelAddCommentsToAssetCollectionWithGUIDFn, [](AlbumEngine& e, In in) { e.addComments(in.list(kMSGACommentsKey), in.photo(), in.person()); }},
    {kMSGAModelDeleteCommentWithGUIDFn, [](AlbumEngine& e, In in) { e.deleteObjects(Kind::comment, {in.text(kMSGACommentGUIDKey)}, in.person()); }},
    {kMSGAModelRetrieveAssetsInAlbumWithGUIDFn, retrieveAssets},
    {kMSGAModelRetrieveAssetsFromAssetCollectionsWithGUIDs, [](AlbumEngine& e, In in) { e.retrieveAssetsInAssetCollectionsWithGUIDs(in.texts(kMSGAAssetCollectionGUIDsKey), in.body.get(kMSGAAssetTypeFlagsKey, 0), in.person()); }},
    {kMSGAModelForgetEverythingFn, forgetEverything},

    {kMSGASetIsUIForegroundFn, [](MSMSGAServiceConnection& c, In in) { c.handleForegroundPing(in); }},
    {kMSGAModelIsBusyFn, isBusy},
    {kMSGAModelAssetsInDownloadQueueCountFn, [](AlbumEngine& e, In in) { return Value(static_cast<int>(e.modelForPersonID(in.person()).downloadCount())); }},
    {kMSGAModelActivityIsThrottledByLackOfDiskSpaceFn, [](AlbumEngine& e, In in) { return Value(int{!deviceHasEnoughDiskSpaceRemainingToOperate() && e.modelForPersonID(in.person()).hasEnqueuedActivities()}); }},
    {kMSGASetFocusAlbumFn, [](AlbumEngine& e, In in) { e.setFocusAlbumGUID(in.album(), in.person()); }},
    {kMSGAModelSetFocusAssetCollectionGUIDFn, [](AlbumEngine& e, In in) { e.setFocusAssetCollectionGUID(in.photo(), in.person()); }},
    {kMSGAModelSetPublicAccessEnabledFn, [](MSMSGAServiceConnection& c, In in) { c.engine.setPublicAccessEnabled(in.flag(kMSGAEnabledKey), in.album(), in.person(), replyWithError(in)); }},
    {kMSGAModelSetMultipleContributorsEnabledFn, [](MSMSGAServiceConnection& c, In in) { c.engine.setMultipleContributorsEnabled(in.flag(kMSGAEnabledKey), in.album(), in.person(), replyWithError(in)); }},
};
// clang-format on

}  // namespace

// The result tells whether a row was found, not whether the work went well. On false nothing has
// been replied, and the caller has to deal with the unknown name.
bool serveAlbumRequest(std::string_view name, MSMSGAServiceConnection& connection, kondu::Message request) {
    // Names are compared by their characters, and the first match counts, so a second row with the
    // same name would not be reached.
    const auto row = std::ranges::find(albumRequestRows, name, &Row::name);
    if (row == std::end(albumRequestRows)) return false;
    AlbumEngine& engine = connection.engine;
    // This lives only until the function returns. Whatever answers later has to keep a copy of it.
    const Given in{std::move(request)};
    if (const auto* command = std::get_if<Command>(&row->operation)) {
        (*command)(engine, in);
        // The reply means that the engine has taken the command; work that the engine goes on with
        // afterwards may still be under way.
        in.reply({});
    } else if (const auto* question = std::get_if<Question>(&row->operation)) {
        in.reply(resultReply((*question)(engine, in)));
    } else if (const auto* query = std::get_if<Query>(&row->operation)) {
        // The model is fetched in the capture list, thus still on the calling queue, and only the
        // query itself runs on the work queue. The pointer to the query stays valid because it
        // points into the static table, while the request is copied.
        engine.workQueue->async(
            [query, in, model = engine.modelForPersonID(in.person())] { in.reply(resultReply((*query)(model, in))); });
    } else {
        // Special is the one alternative left, so this get cannot throw for a row of the table. No
        // reply follows here, so each such function has to see to its own.
        std::get<Special>(row->operation)(connection, in);
    }
    return true;
}
