/*
 * Turns wishes about shared albums into deeds for the engine's queue, and handles the
 * announcements that pass between an album's owner and the guests. A wish for a change goes to
 * enqueue with the person's ID, except for accepting by token, which goes through performAtOnce.
 * An incoming announcement is measured by the mayAnnounce checks and changes the signed-in
 * person's model through addPendingAlbum or deleteAlbumWithGUID, after which the service is asked
 * for the true state. announcementOf prepares the outgoing ones.
 */
#include "platform/glimvar/MSAlbumConveyDaemon.h"

#include <algorithm>

#include "platform/crypto/Digest.h"

namespace glimvar {

using Kind = Item::Kind;

namespace {

constexpr std::ptrdiff_t pendingAlbumsMax = 100;

// A missing token has an empty digest, so that it does not look like the digest of a real one.
Bytes digestOfToken(const std::string& token) { return token.empty() ? Bytes() : sha256(token); }

}  // namespace

void MSAlbumConveyDaemon::refreshResetSync(bool resets, Text personID) {
    resets ? resetSync(personID) : pollForSubscriptionUpdatesForPersonID(personID);
}

void MSAlbumConveyDaemon::addAll(std::vector<Item> objects, Kind kind, Text albumGUID, Text personID) {
    std::vector<Deed> deeds;
    for (Item& object : objects) {
        // Kind and album are set here for every object, whatever the client has written in them.
        object.kind = kind;
        object.albumGUID = albumGUID;
        deeds.push_back({Deed::Verb::add, object, kind == Kind::access ? digestOfToken(object.token) : Bytes()});
    }
    // A new album is exempt, since the model cannot have it yet. For the other kinds an unknown
    // album drops the whole batch.
    if (kind != Kind::album && !modelForPersonID(personID).find(albumGUID, Kind::album))
        return glimvarLog.error("A request is not taken: there is no such album");
    (void)enqueue(personID, std::move(deeds));
}

// The list holds a copy of the album, so the reference to its GUID stays valid while addAll works
// on that copy.
void MSAlbumConveyDaemon::addAlbum(Item album, Text personID) { addAll({album}, Kind::album, album.GUID, personID); }

void MSAlbumConveyDaemon::addAccessControlEntries(std::vector<Item> entries, Text albumGUID, Text personID) {
    addAll(std::move(entries), Kind::access, albumGUID, personID);
}

void MSAlbumConveyDaemon::addAssetCollections(std::vector<Item> collections, Text albumGUID, Text personID) {
    addAll(std::move(collections), Kind::collection, albumGUID, personID);
}

void MSAlbumConveyDaemon::addComments(std::vector<Item> comments, Text assetCollectionGUID, Text personID) {
    for (Item& comment : comments) comment.assetCollectionGUID = assetCollectionGUID;
    // The album is found through the photo. An unknown photo leaves its GUID empty, and the album
    // check in addAll then decides.
    const Item photo = modelForPersonID(personID).find(assetCollectionGUID, Kind::collection).value_or(Item());
    addAll(std::move(comments), Kind::comment, photo.albumGUID, personID);
}

// Only the GUID and the name are passed on; changes to other fields of the album are dropped.
void MSAlbumConveyDaemon::modifyAlbumMetadata(const Item& album, Text personID) {
    (void)enqueue(personID, {{Deed::Verb::rename, {.GUID = album.GUID, .name = album.name}}});
}

void MSAlbumConveyDaemon::setPublicAccessEnabled(bool enabled, Text albumGUID, Text personID, Finished completion) {
    enqueue(personID, {Deed::Verb::setPublicAccess, {.GUID = albumGUID, .publicAccessEnabled = enabled}},
            [completion](const auto& answer) { completion(answer.error); });
}

void MSAlbumConveyDaemon::setMultipleContributorsEnabled(bool enabled, Text albumGUID, Text personID,
                                                         Finished completion) {
    enqueue(personID,
            {Deed::Verb::setMultipleContributors, {.GUID = albumGUID, .multipleContributorsEnabled = enabled}},
            [completion](const auto& answer) { completion(answer.error); });
}

void MSAlbumConveyDaemon::deleteObjects(Kind kind, Texts GUIDs, Text personID) {
    const Model model = modelForPersonID(personID);
    std::vector<Deed> deeds;
    for (Text GUID : GUIDs)
        if (model.find(GUID, kind)) deeds.push_back({Deed::Verb::remove, {.GUID = GUID}});
    (void)enqueue(personID, std::move(deeds));
}

// This deed goes into the queue, so it carries the token's digest and not the token.
void MSAlbumConveyDaemon::markAsSpamInvitationWithToken(Text token, Text personID) {
    (void)enqueue(personID, {{.verb = Deed::Verb::markAsSpam, .tokenDigest = digestOfToken(token)}});
}

void MSAlbumConveyDaemon::acceptInvitationWithToken(
    Text token, Text personID, std::function<void(std::optional<Dictionary>, const Error&)> completion) {
    if (token.empty() || token.size() > nameSizeMax)
        return completion(std::nullopt, posixError(posix::invalidArgument, "that is no token"));
    performAtOnce(personID, {Deed::Verb::accept, {.token = token}}, [completion](const ether::albums::Answer& answer) {
        // An answer without objects counts as a failure, whatever its outcome. Otherwise the first
        // object's albumGUID is given, which fits an album as well as an entry in one.
        if (answer.objects.empty()) return completion(std::nullopt, answer.error);
        completion(Dictionary{{kMSGAAlbumGUIDKey, answer.objects.front().albumGUID}}, {});
    });
}

void MSAlbumConveyDaemon::retrieveAssetsInAssetCollectionsWithGUIDs(Texts GUIDs, int assetTypeFlags, Text personID) {
    const Model model = modelForPersonID(personID);
    if (model.personID.empty()) return;
    (void)wantWork();
    // A GUID that fails is logged and the rest are still marked; the retry comes after the loop,
    // when all the marks are set.
    for (Text GUID : GUIDs)
        if (const Error error = model.wantAgain(GUID, assetTypeFlags).error())
            glimvarLog.error("A file cannot be asked for: %{public}@", error);
    retryOutstandingActivities();
}

void MSAlbumConveyDaemon::forgetEverything() {
    for (Text personID : Model::personIDs(*file_, realm)) forgetEverythingAboutPersonID(personID);
}

bool MSAlbumConveyDaemon::mayAnnounceAsNew(const MSGAAlbum& album, Text sender) const {
    // An empty sender is refused first, since it would otherwise match an empty owner's address.
    return !sender.empty() && ether::plainAddress(album.ownerAddress) == ether::plainAddress(sender);
}

bool MSAlbumConveyDaemon::mayAnnounceAsDeleted(const MSGAAlbum& album, Text sender) const {
    const std::optional<Item> stored = modelForPersonID(signedInPersonID()).find(album.GUID, Kind::album);
    // The owner is taken from the model and not from the message, which could name anyone.
    // addPendingAlbum has stored the address in its plain form already.
    return stored && !sender.empty() && stored->author == ether::plainAddress(sender);
}

void MSAlbumConveyDaemon::addPendingAlbum(const MSGAAlbum& announced) {
    const Model model = modelForPersonID(signedInPersonID());
    const Item album{.kind = Kind::album,
                     .GUID = announced.GUID,
                     .albumGUID = announced.GUID,
                     .name = announced.name,
                     .author = ether::plainAddress(announced.ownerAddress),
                     .relationshipState = Item::Relationship::pending};
    const auto isPending = [&](Text GUID) {
        return model.find(GUID).value_or(Item()).relationshipState == Item::Relationship::pending;
    };
    // An album that the model has is left alone, so an announcement cannot turn a subscribed one
    // back into a pending one. With 99 pending albums one more is taken; with 100 the announcement
    // is ignored.
    if (!album.checkBounds() || model.find(album.GUID) ||
        std::ranges::count_if(model.albumGUIDs(), isPending) >= pendingAlbumsMax)
        return;
    if (model.addAnnounced(album)) pollForSubscriptionUpdatesForPersonID(model.personID);
}

// The word may be old, and a new invitation read already: so all is asked for again.
void MSAlbumConveyDaemon::deleteAlbumWithGUID(Text GUID) {
    (void)changeAndResume(signedInPersonID(), [&](const Model& model) -> Result<void> {
        // If the reset cannot be begun, TRY returns its error here and the album is not dropped.
        TRY(model.beginReset());
        return model.drop(GUID);
    });
}

// Reads the guests and the album from the model during the call, so the returned Task can still
// send once a removed object is gone. It is empty when nobody is concerned. The Task uses
// messaging_ and must not outlive the daemon.
Task MSAlbumConveyDaemon::announcementOf(const Model& model, const Deed& deed) {
    const Item subject = model.find(deed.object.GUID).value_or(Item());
    // An album has its own GUID as albumGUID, so this finds the album both for an access entry and
    // for the album itself.
    const Item album = model.find(subject.albumGUID).value_or(Item());
    const bool adds = deed.verb == Deed::Verb::add;
    std::vector<std::string> guests;
    if (subject.kind == Kind::access && (adds || deed.verb == Deed::Verb::remove)) guests = {subject.address};
    // Removing an album concerns everyone with an access entry in it: three entries give three
    // messages of the type "delete", each to one guest.
    if (subject.kind == Kind::album && deed.verb == Deed::Verb::remove)
        for (Text GUID : model.GUIDsIn(album.GUID, Kind::access))
            guests.push_back(model.find(GUID).value_or(Item()).address);
    if (guests.empty()) return {};

    const Dictionary announcement{{"albumData", archivedData(archive(MSGAAlbum{album.GUID, album.name, album.author}))},
                                  {"type", adds ? "new" : "delete"}};
    return [this, guests, announcement] {
        for (Text guest : guests) (void)messaging_.sendMessage(announcement, {guest}, 0);
    };
}

}  // namespace glimvar
