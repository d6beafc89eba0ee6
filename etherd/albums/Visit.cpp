#include "etherd/albums/Visit.h"

#include "platform/crypto/Digest.h"

namespace etherd::albums {

using glimvar::Deed;
using glimvar::Realm;
using Relationship = Item::Relationship;

namespace {

// The same for what is not there and for what is not the asker's to see.
Error notThere(const std::string& what) { return posixError(posix::noSuchFile, "there is no such " + what); }
Error forbidden(const char* why) { return posixError(posix::notPermitted, why); }

}  // namespace

Result<Visit::Standing*> Visit::standingIn(const std::string& container) {
    if (const auto known = standings_.find(container); known != standings_.end()) return &known->second;
    Standing standing;
    if (realm_ == Realm::stream) {
        if (container == asker_.stream()) standing.relationship = Relationship::own;
    } else if (auto album = TRY(records_.find(container));
               album && !album->isDeleted && album->object.kind == Kind::album) {
        standing.entries = TRY(records_.living(container, Kind::access));
        for (const Record& entry : standing.entries)
            if (holds(entry) && !standing.isMember())
                standing.relationship = entry.object.isAccepted ? Relationship::subscribed : Relationship::pending;
        if (album->author == asker_.account) standing.relationship = Relationship::own;
        standing.album = std::move(album);
    }
    return &(standings_[container] = std::move(standing));
}

Result<void> Visit::show(const std::string& GUID, ether::albums::Answer& answer) {
    std::optional<Record> record = TRY(records_.find(GUID));
    if (record && !record->isDeleted) {
        const Standing& standing = *TRY(standingIn(record->container));
        Item& object = record->object;
        object.isMine = object.kind == Kind::access ? holds(*record) : record->author == asker_.account;
        const bool isPartOfInvitation = object.kind == Kind::album || (object.kind == Kind::access && object.isMine);
        if (standing.isMember() || (standing.relationship && isPartOfInvitation)) {
            if (object.kind == Kind::album) object.relationshipState = *standing.relationship;
            answer.objects.push_back(std::move(object));
            return {};
        }
    }
    answer.gone.push_back(GUID);
    return {};
}

Result<void> Visit::perform(const Deed& deed, std::size_t quota, const KeepFile& keep) {
    using Verb = Deed::Verb;
    const Verb verb = deed.verb;
    if (glimvar::isProperGUID(deed.object.GUID)) touched.insert(deed.object.GUID);
    // Done again, it would undo what others have done since its answer was lost.
    if (glimvar::isProperGUID(deed.GUID) && !TRY(records_.recordDeed(asker_.account, deed.GUID))) return {};
    if (verb == Verb::add) return add(deed, quota, keep);
    if (verb == Verb::remove) return remove(deed.object.GUID);
    if (verb == Verb::clearStream && realm_ == Realm::stream) {
        for (Record& photo : TRY(records_.living(asker_.stream(), Kind::collection))) TRY(erase(std::move(photo)));
        return {};
    }
    if (realm_ == Realm::albums) {
        if (verb == Verb::rename || verb == Verb::setPublicAccess || verb == Verb::setMultipleContributors)
            return modify(deed);
        if (verb == Verb::accept) return accept(deed);
        if (verb == Verb::leave || verb == Verb::markAsSpam) return leave(deed);
    }
    return posixError(posix::invalidArgument, "the request makes no sense");
}

Result<void> Visit::add(const Deed& deed, std::size_t quota, const KeepFile& keep) {
    const Item& given = deed.object;
    TRY(given.checkBounds());
    if (const auto earlier = TRY(records_.find(given.GUID)))
        return earlier->author == asker_.account ? Error() : posixError(posix::exists, "that GUID is taken");

    Record record{{.kind = given.kind,
                   .GUID = given.GUID,
                   .author = ether::plainAddress(asker_.device.addresses.front()),
                   .device = asker_.device.id,
                   .date = now_},
                  asker_.stream(),
                  asker_.account};
    if (realm_ == Realm::albums)
        TRY(placeInAlbum(record, deed));
    else if (given.kind != Kind::collection)
        return forbidden("a stream holds only photos");
    else if (TRY(records_.countAddedOnTheDayBefore(record.container, now_)) >= quota)
        return posixError(posix::quotaExceeded, "the stream takes no more photos today");

    if (given.kind == Kind::collection)
        for (const glimvar::MSAsset& asset : given.assets) {
            // Or whoever can fetch a file could have it removed, with a photo of his own.
            if (asset.receipt.owner != asker_.device.id) return forbidden("the file is not this device's");
            TRY(keep(asset.receipt));
            record.object.assets.push_back({given.GUID, asset.type, asset.fileName, {}, asset.receipt});
        }
    return store(record);
}

Result<void> Visit::placeInAlbum(Record& record, const Deed& deed) {
    const Item& given = deed.object;
    Item& object = record.object;
    record.container = object.albumGUID = given.kind == Kind::album ? given.GUID : given.albumGUID;
    if (given.kind == Kind::album) {
        object.name = given.name;
        return {};
    }
    const Standing& standing = *TRY(standingIn(record.container));
    if (!standing.relationship) return notThere("album");
    if (!standing.isMember()) return forbidden("accept the invitation first");

    if (given.kind == Kind::access) {
        object.address = ether::plainAddress(given.address);
        record.holder = partyOfAddress(object.address);
        record.tokenDigest = deed.tokenDigest;
        if (!standing.isOwner()) return forbidden("only the album's owner invites");
        if (holds(record)) return forbidden("the album is your own");
        if (standing.entries.size() >= membersMax) return forbidden("an album has at most 100 members");
        for (const Record& entry : standing.entries)
            if (entry.object.address == object.address)
                return posixError(posix::exists, "that address is invited already");
        if (TRY(records_.countOpenInvitations(asker_.account, record.holder)) >= openInvitationsMax)
            return forbidden("that address has 100 invitations from you already");
        if (record.tokenDigest.size() > 32 || TRY(records_.findByToken(record.tokenDigest)))
            return posixError(posix::exists, "that token is in use");
    } else if (given.kind == Kind::collection) {
        if (!standing.isOwner() && !standing.album->object.multipleContributorsEnabled)
            return forbidden("only the album's owner adds photos");
        if (TRY(records_.count(record.container, Kind::collection)) >= photosMax)
            return forbidden("an album has at most 5,000 photos");
    } else {
        const std::optional<Record> photo = TRY(records_.find(given.assetCollectionGUID));
        if (!photo || photo->isDeleted || photo->object.kind != Kind::collection ||
            photo->container != record.container)
            return notThere("photo");
        if (TRY(records_.countCommentsOn(given.assetCollectionGUID)) >= commentsOnPhotoMax)
            return forbidden("a photo has at most 1,000 comments");
        if (TRY(records_.count(record.container, Kind::comment)) >= commentsInAlbumMax)
            return forbidden("an album has at most 20,000 comments");
        object.assetCollectionGUID = given.assetCollectionGUID;
        object.text = given.text;
    }
    return {};
}

Result<void> Visit::remove(const std::string& GUID) {
    std::optional<Record> record = TRY(records_.find(GUID));
    if (!record || record->isDeleted) return {};
    const Standing& standing = *TRY(standingIn(record->container));
    // What is his own he may take back, also when he is no guest any more.
    if (standing.isOwner() || (standing.album && record->author == asker_.account)) return erase(*std::move(record));
    if (!standing.relationship) return {};
    return forbidden(record->object.kind == Kind::album    ? "only its owner deletes an album"
                     : record->object.kind == Kind::access ? "only the album's owner removes people"
                                                           : "only its author or the album's owner deletes that");
}

Result<void> Visit::modify(const Deed& deed) {
    const Standing& standing = *TRY(standingIn(deed.object.GUID));
    if (!standing.relationship) return notThere("album");
    if (!standing.isOwner()) return forbidden("only its owner changes an album");
    Record record = *standing.album;
    Item& album = record.object;
    if (deed.verb == Deed::Verb::rename) album.name = deed.object.name;
    if (deed.verb == Deed::Verb::setPublicAccess) album.publicAccessEnabled = deed.object.publicAccessEnabled;
    if (deed.verb == Deed::Verb::setMultipleContributors)
        album.multipleContributorsEnabled = deed.object.multipleContributorsEnabled;
    TRY(album.checkBounds());
    return store(record);
}

Result<std::vector<Record>> Visit::entriesMeantBy(const Deed& deed, const Bytes& tokenDigest) {
    std::vector<Record> meant;
    if (!tokenDigest.empty()) {
        const std::optional<Record> entry = TRY(records_.findByToken(tokenDigest));
        if (entry && (!entry->object.isAccepted || holds(*entry))) meant.push_back(*entry);
    } else if (const std::optional<Record> named = TRY(records_.find(deed.object.GUID))) {
        for (const Record& entry : TRY(standingIn(named->container))->entries)
            if (holds(entry)) meant.push_back(entry);
    }
    return meant;
}

Result<void> Visit::accept(const Deed& deed) {
    const std::string& token = deed.object.token;
    std::vector<Record> entries = TRY(entriesMeantBy(deed, token.empty() ? Bytes() : sha256(token)));
    if (entries.empty()) return notThere("invitation");
    for (Record& entry : entries) {
        touched.insert({entry.container, entry.object.GUID});
        if (std::exchange(entry.object.isAccepted, true)) continue;
        const Party invited = std::exchange(entry.holder, asker_.account);
        TRY(store(entry));
        TRY(tell(invited, entry.container));
        TRY(records_.announceWholeAlbum(asker_.account, entry.container));
    }
    return {};
}

Result<void> Visit::leave(const Deed& deed) {
    if (TRY(standingIn(deed.object.GUID))->isOwner()) return forbidden("the album is your own");
    for (Record& entry : TRY(entriesMeantBy(deed, deed.tokenDigest))) {
        touched.insert(entry.container);
        if (deed.verb == Deed::Verb::markAsSpam) TRY(records_.recordSpam(asker_.account, entry.container));
        TRY(erase(std::move(entry)));
    }
    return {};
}

Result<void> Visit::store(const Record& record) {
    // Those who could see it before, since an album's end leaves nobody.
    const Standing standing = *TRY(standingIn(record.container));
    TRY(records_.put(record));
    standings_.clear();

    const std::string& GUID = record.object.GUID;
    TRY(tell(standing.album ? standing.album->author : record.author, GUID));
    for (const Record& entry : standing.entries)
        if (entry.object.isAccepted || record.object.kind == Kind::album) TRY(tell(entry.holder, GUID));
    if (record.object.kind != Kind::access) return {};
    TRY(tell(record.holder, record.container));
    return tell(record.holder, GUID);
}

// A device drops what lies in an album or under a photo together with it, so only the outermost is told.
Result<void> Visit::erase(Record record) {
    record.isDeleted = true;
    TRY(store(record));
    if (record.object.kind == Kind::album)
        for (const Kind kind : {Kind::access, Kind::collection})
            for (Record& inner : TRY(records_.living(record.container, kind))) TRY(bury(std::move(inner)));
    if (record.object.kind != Kind::comment) TRY(records_.deleteCommentsIn(record.object.GUID));
    return bury(std::move(record));
}

Result<void> Visit::bury(Record record) {
    for (const glimvar::MSAsset& asset : record.object.assets) freedFiles.push_back(asset.receipt.url);
    record.isDeleted = true;
    return records_.put(record);
}

Result<void> Visit::tell(const Party& party, const std::string& GUID) {
    concerned.insert(party);
    return records_.announce(party, realm_, GUID);
}

}  // namespace etherd::albums
