/*
 * Keeps each scope's objects, queued activities, files and settings in one SQLite database.
 * Model's methods reach it through change for a write transaction or query for a read one, and
 * both hand the body a Tables bound to that scope. The user's deeds enter by enqueue, are picked
 * by nextActivity, and leave by settle, which stores the service's answer. Pages from the service
 * enter by apply, which marks and sweeps the published rows when the epoch changes. Files to fetch
 * go from put through nextDownload to downloaded or setAside.
 */
#include "platform/glimvar/Model.h"

#include <algorithm>
#include <set>

#include "platform/crypto/Digest.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/queues/Device.h"
#include "platform/settings/AccountFacts.h"
#include "platform/values/Text.h"

namespace glimvar {

using sql::Database;

namespace {

// A scope is one person's stream or albums. Paths start at the device's folder.
constexpr sql::Step modelSteps[] = {{R"(
    CREATE TABLE object (scope TEXT, GUID TEXT, kind INTEGER, album TEXT, collection TEXT, date INTEGER,
        invitation INTEGER, published INTEGER, data BLOB, unviewed INTEGER, unconfirmed INTEGER DEFAULT 0,
        error BLOB DEFAULT '', PRIMARY KEY (scope, GUID));
    CREATE INDEX contents ON object (scope, album, kind, date);
    CREATE INDEX kinds ON object (scope, kind, date);
    CREATE INDEX comments ON object (scope, collection);
    CREATE INDEX unconfirmed ON object (scope, unconfirmed);
    CREATE TABLE activity (serial INTEGER PRIMARY KEY AUTOINCREMENT, scope TEXT, GUID TEXT, verb INTEGER, data BLOB);
    CREATE INDEX queue ON activity (scope, serial);
    CREATE INDEX subjects ON activity (scope, GUID);
    CREATE TABLE file (scope TEXT, collection TEXT, position INTEGER, album TEXT, wanted INTEGER, path TEXT,
        PRIMARY KEY (scope, collection, position));
    CREATE INDEX wanted ON file (scope, wanted);
    CREATE TABLE setting (scope TEXT, key TEXT, value BLOB, PRIMARY KEY (scope, key)))"}};

// The numbers are stored, and some statements spell them out, such as "wanted = 1" in nextDownload
// and "wanted > 0" in downloadCount, so they must keep their values.
enum Wanted { notWanted, wanted, setAsideForNow };  // of a file

// takeOverFormer and forget go through this list, so a new table with a scope column belongs here
// too.
constexpr const char* modelTables[] = {"object", "activity", "file", "setting"};
constexpr const char *positionKey = "position", *accountKey = "account";

// The space at the end is part of the prefix: personIDs cuts it off to get from "stream 42" back
// to "42".
std::string scopePrefix(Realm realm) { return realm == Realm::stream ? "stream " : "albums "; }

}  // namespace

ModelFile::ModelFile() : deviceFolder(Device::current().folder), path(storeFolder() / "glimvar.sqlite") {}

bool ModelFile::exists() const { return access(path.c_str(), F_OK) == 0; }

// The empty body still goes through the opening and a transaction, so an error of either comes
// back.
Result<void> ModelFile::check() {
    return exists() ? use(Database::Access::read, [](Database&) { return Result<void>(); }) : Error();
}

// The lock is held while the body runs. A body works on its Tables alone: a call to one of Model's
// public methods would come back here with the lock taken and a transaction open. That is why
// tryAgain and takeOverFormer do their reading before they call change.
Result<void> ModelFile::use(Database::Access access, const std::function<Result<void>(Database&)>& body) {
    const std::lock_guard lock(mutex_);
    // Opened at the first use. If that fails, database_ stays empty and the next call tries again.
    if (!database_) database_ = TRY(Database::open(path, modelSteps));
    return database_->transaction(access, [&] { return body(*database_); });
}

// One scope's rows, inside a transaction. In each statement "?1" is the scope.
class Model::Tables {
public:
    Tables(const Model& model, Database& database) : model_(model), database_(database) {}

    // The scope goes in front of the caller's arguments, so the first of these is "?2" in the
    // text. The rows are read to the end, with or without a handler.
    Result<void> run(const std::string& text, Array arguments = {},
                     const std::function<void(const sql::Statement&)>& each = {}) {
        arguments.insert(arguments.begin(), scope());
        return database_.run(text, arguments, [&](const sql::Statement& row) -> Result<bool> {
            if (each) each(row);
            return true;
        });
    }

    // The rows are gathered before this returns, so a caller may change the same table while it
    // goes through them, as dropWhere does.
    Result<std::vector<std::string>> texts(const std::string& text, Array arguments = {}) {
        std::vector<std::string> found;
        TRY(run(text, std::move(arguments), [&](const auto& row) { found.push_back(row.text(0)); }));
        return found;
    }

    // The condition is joined on with AND, so an OR in it needs brackets of its own, or rows of
    // other scopes would match. Objects of the same date come in the order of their rowid, which
    // an update by put does not change.
    Result<std::vector<std::string>> GUIDsWhere(const std::string& condition, Array arguments = {}) {
        return texts("SELECT GUID FROM object WHERE scope = ?1 AND " + condition + " ORDER BY date, rowid",
                     std::move(arguments));
    }

    // Takes what follows FROM, so the caller writes the scope condition himself, unlike with
    // GUIDsWhere.
    Result<std::size_t> count(const std::string& rows, Array arguments = {}) {
        std::size_t found = 0;
        TRY(run("SELECT count(*) FROM " + rows, std::move(arguments),
                [&](const auto& row) { found = row.integer(0); }));
        return found;
    }

    // The oldest first. A row is one file of an item, or an item without files.
    Result<std::vector<Item>> itemsWhere(const std::string& condition, const Array& arguments = {}) {
        // "path != ''" stands in the join and not in WHERE, so that an item without a stored file
        // still gives one row. As object and file share column names, a condition has to name its
        // columns with "o.".
        static const std::string select =
            "SELECT o.GUID, data, published, unviewed, error, EXISTS (SELECT 1 FROM activity a WHERE a.scope = ?1 AND "
            "a.GUID = o.GUID), position, path FROM object o LEFT JOIN file f ON f.scope = ?1 AND "
            "f.collection = o.GUID AND path != '' WHERE o.scope = ?1 AND ";
        std::vector<Item> found;
        TRY(run(select + condition + " ORDER BY o.date, o.rowid", arguments, [&](const auto& row) {
            // The order keeps the rows of one item together, so a new GUID means a new item. One
            // with files at positions 0 and 2 gives two rows, but one Item.
            if (found.empty() || found.back().GUID != row.text(0)) {
                Item& item = found.emplace_back(unpack<Item>(row.bytes(1)));
                // These columns change without the packed data being written again, so they
                // overrule what it holds.
                item.isPublished = row.integer(2);
                item.isUnviewed = row.integer(3);
                item.error = unpack<Item>(row.bytes(4)).error;
                // An activity outranks an error. It may have any verb, so a published object whose
                // removal is queued is waiting as well.
                item.state = row.integer(5) ? Item::State::waiting
                             : item.error   ? Item::State::failed
                                            : Item::State::published;
            }
            std::vector<MSAsset>& assets = found.back().assets;
            // The index is checked because put does not delete file rows when a newer version of
            // an item has fewer assets.
            if (const std::size_t index = row.integer(6); !row.text(7).empty() && index < assets.size())
                assets[index].path = model_.file_->deviceFolder / row.text(7);
        }));
        return found;
    }

    Result<std::optional<Item>> find(const std::string& GUID) {
        std::vector<Item> found = TRY(itemsWhere("o.GUID = ?2", {GUID}));
        return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
    }

    // In the order in which the files were noted. A file whose object is gone is left out by the
    // join.
    Result<std::vector<Download>> downloads(Wanted which) {
        std::vector<Download> found;
        TRY(
            run("SELECT f.collection, f.position, o.data FROM file f JOIN object o ON o.scope = f.scope AND "
                "o.GUID = f.collection WHERE f.scope = ?1 AND f.wanted = ?2 ORDER BY f.rowid",
                {int{which}}, [&](const auto& row) {
                    Download& download = found.emplace_back(Download{row.text(0), row.integer(1)});
                    const Item collection = unpack<Item>(row.bytes(2));
                    // A position past the end of the assets leaves the download with an empty
                    // asset.
                    if (download.index < std::ssize(collection.assets))
                        download.asset = collection.assets[download.index];
                }));
        return found;
    }

    // In their order, until the handler answers false.
    Result<void> eachActivity(const std::function<Result<bool>(Activity)>& handle) {
        return database_.run("SELECT data, serial FROM activity WHERE scope = ?1 ORDER BY serial", {scope()},
                             [&](const sql::Statement& row) {
                                 auto activity = unpack<Activity>(row.bytes(0));
                                 // The data was packed before the row had a serial, so the number
                                 // comes from the column.
                                 activity.serial = row.integer(1);
                                 return handle(std::move(activity));
                             });
    }

    // Changes nothing if the row is gone, so a late update does not bring back an activity that
    // was cancelled.
    Result<void> updateActivity(const Activity& activity) {
        return run("UPDATE activity SET data = ?3 WHERE scope = ?1 AND serial = ?2", {activity.serial, pack(activity)});
    }

    // Only an album's owner deletes it, and only its guests leave it: the service refuses the rest.
    Result<bool> mayRemove(const Deed& deed) {
        if (deed.verb == Deed::Verb::clearStream) return true;
        // An album's row has its own GUID as its album, so for an album both lookups find the same
        // row. An unknown GUID gives an empty Item.
        const Item object = TRY(find(deed.object.GUID)).value_or(Item()),
                   album = TRY(find(object.albumGUID)).value_or(Item());
        // One's own photo in a friend's album may go, and so may a friend's photo in one's own
        // album, but not a friend's photo in the friend's album.
        return deed.verb == Deed::Verb::leave ? !album.isMine : object.isMine || album.isMine;
    }

    // What the service has not taken yet, or has refused: the object with that GUID, those in or on it, or all. Answers
    // their files that have been uploaded.
    Result<std::vector<MSAsset>> takeBack(const std::string& GUID) {
        // Collected first and deleted afterwards, so that no row goes while the SELECT is still
        // stepping through the table.
        std::vector<Activity> futile;
        TRY(eachActivity([&](Activity activity) -> Result<bool> {
            const Item& object = activity.deed.object;
            const bool isMeant =
                GUID.empty() || object.GUID == GUID || object.albumGUID == GUID || object.assetCollectionGUID == GUID;
            if (activity.deed.verb == Deed::Verb::add && isMeant) futile.push_back(std::move(activity));
            return true;
        }));
        std::vector<MSAsset> uploaded;
        for (const Activity& activity : futile) {
            TRY(run("DELETE FROM activity WHERE scope = ?1 AND serial = ?2", {activity.serial}));
            // A receipt with a URL marks an asset as uploaded. enqueue hands these on with the
            // deed that removes the object.
            for (const MSAsset& asset : activity.deed.object.assets)
                if (!asset.receipt.url.empty()) uploaded.push_back(asset);
        }
        // What the service has published stays until its answer says that it is gone.
        TRY(dropWhere("?2 IN (GUID, album, collection) AND NOT published", {GUID}));
        return uploaded;
    }

    // nextDownload passes over such a file, but downloadCount still counts it, and
    // wantWhatWasSetAside brings it back.
    Result<void> setAside(const Download& download) {
        return run("UPDATE file SET wanted = ?4 WHERE scope = ?1 AND collection = ?2 AND position = ?3",
                   {download.assetCollectionGUID, download.index, int{setAsideForNow}});
    }

    // Decides whether put stores an object as published, and whether it can be news or have files
    // to fetch. What comes from the user is none of these.
    enum class Source { user, service };

    Result<void> put(Item object, Source source) {
        const bool isNews = source == Source::service && !object.isMine &&
                            (object.kind == Kind::collection || object.kind == Kind::comment);
        // Asked before the INSERT below, after which the object would be known in any case.
        const bool isKnown = TRY(count("object WHERE scope = ?1 AND GUID = ?2", {object.GUID})) > 0;
        // The stream's photos are in the library of the device that has added them.
        const bool isAtHome =
            source == Source::user || (model_.realm == Realm::stream && object.device == ownDeviceID());
        // OR IGNORE keeps the row of a known file, so an object that comes again neither loses its
        // path nor is fetched twice. The path is moved out of the asset here, so that the data
        // packed below holds none: paths live in the file table. A new item with two assets from
        // another device gets positions 0 and 1, both wanted.
        for (std::size_t index = 0; index < object.assets.size(); ++index)
            TRY(run("INSERT OR IGNORE INTO file VALUES (?1, ?2, ?3, ?4, ?5, ?6)",
                    {object.GUID, index, object.albumGUID, !isAtHome,
                     stored(std::exchange(object.assets[index].path, {}))}));
        // On a conflict, unviewed and error are left as they are: a collection already viewed does
        // not become news again when it changes. Setting unconfirmed to 0 saves the row from the
        // sweep in apply.
        TRY(run(
            "INSERT INTO object (scope, GUID, kind, album, collection, date, invitation, published, data, unviewed) "
            "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10) ON CONFLICT DO UPDATE SET kind = ?3, album = ?4, "
            "collection = ?5, "
            "date = ?6, invitation = ?7, published = ?8, data = ?9, unconfirmed = 0",
            {object.GUID, static_cast<int>(object.kind), object.albumGUID, object.assetCollectionGUID,
             millisOf(object.date), object.kind == Kind::access && object.isMine && !object.isAccepted,
             source == Source::service, pack(object), isNews}));
        // Only a first arrival marks the album, so a later change to the same photo does not undo
        // markAlbumViewed.
        if (isNews && !isKnown)
            TRY(run("UPDATE object SET unviewed = 1 WHERE scope = ?1 AND GUID = ?2", {object.albumGUID}));
        // An album that is still pending keeps its own row, the invitation and what is not
        // published. The rest of its contents goes.
        if (object.kind == Kind::album && object.relationshipState == Item::Relationship::pending)
            return dropWhere("album = ?2 AND GUID != ?2 AND published AND NOT invitation", {object.GUID});
        return {};
    }

    // With what lies in it or on it. But what the user has added there since stays until the service refuses it, so
    // that he hears of it.
    Result<void> drop(const std::string& GUID) {
        // Without this, an empty GUID would match the rows that lie in no album or collection.
        if (GUID.empty()) return {};
        // The contents have to be published to go, but the object itself goes in either case.
        for (const char* condition : {"album = ?2 AND published", "collection = ?2 AND published", "GUID = ?2"})
            TRY(dropWhere(condition, {GUID}));
        return {};
    }

    // Deletes the matching objects with their file rows, but leaves activities alone: takeBack and
    // dequeue delete theirs beforehand.
    Result<void> dropWhere(const std::string& condition, const Array& arguments = {}) {
        for (const std::string& GUID :
             TRY(texts("SELECT GUID FROM object WHERE scope = ?1 AND " + condition, arguments))) {
            for (const std::string& path :
                 TRY(texts("DELETE FROM file WHERE scope = ?1 AND collection = ?2 RETURNING path", {GUID})))
                if (const Path file = model_.file_->deviceFolder / path;
                    file.native().starts_with(storeFolder().native()))
                    unlink(file.c_str());
            TRY(run("DELETE FROM object WHERE scope = ?1 AND GUID = ?2", {GUID}));
        }
        return {};
    }

    // The objects come first, so a GUID that is in both lists ends up dropped.
    Result<void> take(const ether::albums::Answer& answer) {
        for (const Item& object : answer.objects) TRY(put(object, Source::service));
        for (const std::string& GUID : answer.gone) TRY(drop(GUID));
        return {};
    }

    // The error is packed in an otherwise empty Item, which is how itemsWhere reads it back. An
    // empty error clears the former one, and a missing row is no failure.
    Result<void> setError(const std::string& GUID, const Error& error) {
        return run("UPDATE object SET error = ?3 WHERE scope = ?1 AND GUID = ?2", {GUID, pack(Item{.error = error})});
    }

    // A key without a row gives a null Value, the same as one that was set to null.
    Result<Value> setting(const std::string& key) {
        Value value;
        TRY(run("SELECT value FROM setting WHERE scope = ?1 AND key = ?2", {key},
                [&](const auto& row) { value = unpackFields(row.bytes(0)).at("value"); }));
        return value;
    }

    // The value is wrapped in a Dictionary with one field, so that setting can unpack it whatever
    // its type is.
    Result<void> setSetting(const std::string& key, const Value& value) {
        if (value.isNull()) return run("DELETE FROM setting WHERE scope = ?1 AND key = ?2", {key});
        return run("REPLACE INTO setting VALUES (?1, ?2, ?3)", {key, packFields({{"value", value}})});
    }

    // Without a stored position this decodes an empty Dictionary, which is also what follows
    // beginReset.
    Result<Position> position() {
        return recordFields::decode<Position>(TRY(setting(positionKey)).to<Dictionary>().value_or(Dictionary()));
    }
    // The mark of apply's mark and sweep. Unpublished rows are spared, as the service cannot
    // confirm what it has not taken.
    Result<void> doubtAll() { return run("UPDATE object SET unconfirmed = 1 WHERE scope = ?1 AND published"); }

    // Works on the text of the paths and does not touch the disk. With the folder /a/b,
    // /a/b/c/d.jpg becomes "c/d.jpg" and /a/x.jpg becomes "../x.jpg"; itemsWhere puts the folder
    // in front again.
    std::string stored(const Path& file) const {
        return file.empty() ? "" : file.lexically_proximate(model_.file_->deviceFolder).native();
    }
    // 1e15 s are 1e18 ms, which still fits 64 bits. A date beyond the limit becomes 0 instead of
    // overflowing, and sorts as 1970.
    static std::int64_t millisOf(Date date) { return std::abs(date.since1970) < 1e15 ? date.since1970 * 1000 : 0; }

private:
    std::string scope() const { return scopePrefix(model_.realm) + model_.personID; }

    const Model& model_;
    Database& database_;
};

Model::Model(std::shared_ptr<ModelFile> file, Realm realm, std::string personID)
    : realm(realm), personID(std::move(personID)), file_(std::move(file)) {}

// The statements of one body share a write transaction. Without a person there is no scope to
// write to, so this is an error here, while query just answers an empty value.
Result<void> Model::change(const std::function<Result<void>(Tables&)>& body) const {
    if (personID.empty()) return posixError(posix::accessDenied, "that person is not signed in");
    return file_->use(Database::Access::write, [&](Database& database) {
        Tables tables(*this, database);
        return body(tables);
    });
}

template <class T>
T Model::query(const std::function<Result<T>(Tables&)>& body) const {
    // This is also the answer when the read fails, so a caller cannot tell a failure from an
    // absence: activityCount gives 0 for both.
    T found{};
    if (personID.empty() || !file_->exists()) return found;
    const Result<void> read = file_->use(Database::Access::read, [&](Database& database) -> Result<void> {
        Tables tables(*this, database);
        found = TRY(body(tables));
        return {};
    });
    if (!read) glimvarLog.error("The model cannot be read: %{public}@", read.error());
    return found;
}

std::optional<Item> Model::find(const std::string& GUID, Kind kind) const {
    auto found = query<std::optional<Item>>([&](Tables& tables) { return tables.find(GUID); });
    // Kind::none takes any kind. Otherwise an object of another kind counts as not found.
    return found && (kind == Kind::none || found->kind == kind) ? found : std::nullopt;
}

std::vector<std::string> Model::albumGUIDs() const {
    return query<std::vector<std::string>>(
        [&](Tables& tables) { return tables.GUIDsWhere("kind = ?2", {static_cast<int>(Kind::album)}); });
}

std::vector<std::string> Model::GUIDsIn(const std::string& albumGUID, Kind kind) const {
    return query<std::vector<std::string>>([&](Tables& tables) {
        return tables.GUIDsWhere("album = ?2 AND kind = ?3", {albumGUID, static_cast<int>(kind)});
    });
}

// No album GUID means the items of every album, while an empty one means just those whose album
// column is empty.
std::vector<Item> Model::items(Kind kind, const std::optional<std::string>& albumGUID) const {
    return query<std::vector<Item>>([&](Tables& tables) {
        const int number = static_cast<int>(kind);
        return albumGUID ? tables.itemsWhere("o.album = ?2 AND o.kind = ?3", {*albumGUID, number})
                         : tables.itemsWhere("o.kind = ?2", {number});
    });
}

std::vector<std::string> Model::commentGUIDs(const std::string& assetCollectionGUID) const {
    // "?2 != ''" keeps an empty GUID from matching the objects that belong to no collection.
    return query<std::vector<std::string>>(
        [&](Tables& tables) { return tables.GUIDsWhere("collection = ?2 AND ?2 != ''", {assetCollectionGUID}); });
}

std::vector<std::string> Model::invitationGUIDs() const {
    return query<std::vector<std::string>>([&](Tables& tables) {
        return tables.GUIDsWhere("kind = ?2 AND invitation", {static_cast<int>(Kind::access)});
    });
}

// Queues the deeds in one transaction and shows their effect in the rows at once, where the
// service need not be asked. The deed is copied because a removal gets other assets and the
// caller's must not change.
Result<void> Model::enqueue(const std::vector<Deed>& deeds) const {
    return change([&](Tables& tables) -> Result<void> {
        for (Deed deed : deeds) {
            const std::string& GUID = deed.object.GUID;
            const bool removes = deed.verb == Deed::Verb::remove || deed.verb == Deed::Verb::leave ||
                                 deed.verb == Deed::Verb::clearStream;
            // What is still unsent is taken back first, and the removal then carries the assets
            // that were already uploaded. If mayRemove says no, the deed is queued all the same,
            // but the user's unsent additions stay.
            if (removes && TRY(tables.mayRemove(deed))) deed.object.assets = TRY(tables.takeBack(GUID));
            if (deed.verb == Deed::Verb::rename) {
                // Only the last name is sent: if a rename to B is still queued when one to C
                // comes, B goes.
                TRY(tables.run("DELETE FROM activity WHERE scope = ?1 AND GUID = ?2 AND verb = ?3",
                               {GUID, static_cast<int>(deed.verb)}));
                // The user goes on by the new name, and may give the old one to another album.
                if (std::optional<Item> album = TRY(tables.find(GUID)); album && album->isMine) {
                    album->name = deed.object.name;
                    TRY(tables.run("UPDATE object SET data = ?3 WHERE scope = ?1 AND GUID = ?2", {GUID, pack(*album)}));
                }
            }
            if (deed.verb == Deed::Verb::add) {
                const std::optional<Item> known = TRY(tables.find(GUID));
                // An object that is published or has an activity is not added twice. One that
                // failed gets past this and starts afresh.
                if (known && (known->isPublished || known->state == Item::State::waiting)) continue;
                // Has to come before put, whose INSERT OR IGNORE would otherwise keep the file
                // rows of the failed attempt.
                TRY(tables.drop(GUID));
                TRY(tables.put(deed.object, Tables::Source::user));
            }
            TRY(tables.setError(GUID, {}));
            // AUTOINCREMENT does not give a serial out again, so settle and hasActivity cannot hit
            // a later activity by an old number.
            TRY(tables.run("INSERT INTO activity (scope, GUID, verb, data) VALUES (?1, ?2, ?3, ?4)",
                           {GUID, static_cast<int>(deed.verb), pack(Activity{.deed = deed})}));
        }
        return {};
    });
}

// Answers the oldest activity that may go now, or else the one whose wait ends first, so the
// caller must still check waitsUntil. Say photo A waits, a comment on A follows, and then photo B
// is ready: the comment is held up behind A, and B is answered. Without B it would be A.
std::optional<Activity> Model::nextActivity(Date now) const {
    return query<std::optional<Activity>>([&](Tables& tables) -> Result<std::optional<Activity>> {
        std::optional<Activity> next;
        std::set<std::string> heldUp;  // GUIDs
        bool isQuotaReached = false;
        TRY(tables.eachActivity([&](Activity activity) -> Result<bool> {
            const Item& object = activity.deed.object;
            const auto until = activity.waitsUntil(now);
            // Later deeds on an object that waits, and those on its collection, must not overtake
            // it. Once an activity is beyond the quota, further additions wait too, but removals
            // go on, as they may make room.
            if (heldUp.contains(object.GUID) || heldUp.contains(object.assetCollectionGUID) ||
                (isQuotaReached && activity.deed.verb == Deed::Verb::add)) {
                heldUp.insert(object.GUID);
            } else if (until > now) {
                heldUp.insert(object.GUID);
                isQuotaReached |= activity.isBeyondQuota();
                // With equal times the older one stays, since the comparison is strict.
                if (!next || until < next->waitsUntil(now)) next = std::move(activity);
            } else {
                // Replaces a waiting one found earlier, and false ends the reading.
                next = std::move(activity);
                return false;
            }
            return true;
        }));
        return next;
    });
}

// Holds those that have a wait of their own, and not those that nextActivity merely holds up
// behind them.
std::vector<Activity> Model::activitiesThatWait(Date now) const {
    return query<std::vector<Activity>>([&](Tables& tables) -> Result<std::vector<Activity>> {
        std::vector<Activity> waiting;
        TRY(tables.eachActivity([&](Activity activity) -> Result<bool> {
            if (activity.waitsUntil(now) > now) waiting.push_back(std::move(activity));
            return true;
        }));
        return waiting;
    });
}

std::vector<Item> Model::refusedItems() const {
    std::vector<Item> refused = query<std::vector<Item>>([](Tables& tables) {
        return tables.itemsWhere("NOT o.published AND o.kind IN (?2, ?3)",
                                 {static_cast<int>(Kind::collection), static_cast<int>(Kind::comment)});
    });
    // The state is worked out from the activity and the packed error when the rows are read, so it
    // is tested here and not in SQL.
    std::erase_if(refused, [](const Item& item) { return item.state != Item::State::failed; });
    return refused;
}

bool Model::hasActivity(std::int64_t serial) const {
    return query<std::size_t>(
               [&](Tables& tables) { return tables.count("activity WHERE scope = ?1 AND serial = ?2", {serial}); }) > 0;
}

// Ends the waits that came from a refusal, except where it is less than retrySecondsMin old, so
// that frequent calls do not press the service. The quota is tested first, as refusedAt is read
// without a check: an activity that waits for another reason must have it.
Result<void> Model::tryAgain(Date now) const {
    std::vector<Activity> waiting = activitiesThatWait(now);
    std::erase_if(waiting, [now](const Activity& activity) {
        return activity.isBeyondQuota() || now.secondsSince(*activity.refusedAt) < retrySecondsMin;
    });
    // Spares a write transaction when there is nothing to change.
    if (waiting.empty()) return {};
    return change([&](Tables& tables) -> Result<void> {
        for (Activity& activity : waiting) {
            activity.notBefore = now;
            TRY(tables.updateActivity(activity));
        }
        return {};
    });
}

std::size_t Model::activityCount() const {
    return query<std::size_t>([](Tables& tables) { return tables.count("activity WHERE scope = ?1"); });
}

Result<void> Model::update(const Activity& activity) const {
    return change([&](Tables& tables) { return tables.updateActivity(activity); });
}

// Ends an activity with the service's answer in one transaction, so that it is not sent again once
// its outcome is stored. A refused addition keeps its unpublished row with the error, which makes
// it failed and puts it among refusedItems.
Result<void> Model::settle(const Activity& activity, const ether::albums::Answer& answer) const {
    return change([&](Tables& tables) -> Result<void> {
        TRY(tables.run("DELETE FROM activity WHERE scope = ?1 AND serial = ?2", {activity.serial}));
        TRY(tables.setError(activity.deed.object.GUID, answer.error));
        return tables.take(answer);
    });
}

// Takes back only additions: a queued removal of the same object stays, and so does a row that is
// published. No error is left, so these do not turn up in refusedItems.
Result<void> Model::dequeue(const std::vector<std::string>& GUIDs) const {
    return change([&](Tables& tables) -> Result<void> {
        for (const std::string& GUID : GUIDs) {
            TRY(tables.run("DELETE FROM activity WHERE scope = ?1 AND GUID = ?2 AND verb = ?3",
                           {GUID, static_cast<int>(Deed::Verb::add)}));
            TRY(tables.dropWhere("GUID = ?2 AND NOT published", {GUID}));
        }
        return {};
    });
}

// The objects stay with an error, so an unpublished photo or comment then counts as refused. Files
// that were set aside are given up as well.
Result<void> Model::cancelActivities() const {
    return change([&](Tables& tables) -> Result<void> {
        for (const std::string& GUID : TRY(tables.texts("DELETE FROM activity WHERE scope = ?1 RETURNING GUID")))
            TRY(tables.setError(GUID, posixError(posix::cancelled, "it was cancelled")));
        return tables.run("UPDATE file SET wanted = 0 WHERE scope = ?1 AND wanted > 0");
    });
}

Position Model::position() const { return query<Position>(&Tables::position); }

// If the epoch changes with 100 published rows, all 100 are marked. Where the pages name 98 of
// them again, put clears those marks, and the last page drops the other 2. The marks are in the
// table, so this can spread over many calls; the stored position has the new epoch after the first
// page, so the rows are not marked again.
Result<void> Model::apply(const ether::albums::Answer& page) const {
    return change([&](Tables& tables) -> Result<void> {
        const Position before = TRY(tables.position());
        if (before.epoch != page.position.epoch) TRY(tables.doubtAll());
        TRY(tables.take(page));
        // Before the last page, a marked row may still be named by one to come. Albums from
        // addAnnounced that no page has confirmed go here too.
        if (!page.hasMore) TRY(tables.dropWhere("unconfirmed = 1"));
        return before == page.position ? Result<void>()
                                       : tables.setSetting(positionKey, recordFields::encode(page.position));
    });
}

// Deletes no object. Without a position, the next page that has an epoch makes apply doubt all
// published rows, and they stay in view until the last page.
Result<void> Model::beginReset() const { return setSetting(positionKey, {}); }

// put clears the mark, so it is set afterwards. The album is there at once, but goes with the last
// page of a sync that does not name it.
Result<void> Model::addAnnounced(const Item& album) const {
    return change([&](Tables& tables) -> Result<void> {
        TRY(tables.put(album, Tables::Source::service));
        return tables.run("UPDATE object SET unconfirmed = 1 WHERE scope = ?1 AND GUID = ?2", {album.GUID});
    });
}

Result<void> Model::drop(const std::string& GUID) const {
    return change([&](Tables& tables) { return tables.drop(GUID); });
}

// Looks in the collection in focus, then in the album in focus, then everywhere, and takes the
// file noted first. The last condition is true for every row: "all" is there to fill "?2" and to
// pass the test for an empty focus.
std::optional<Download> Model::nextDownload(const std::string& focusAlbumGUID,
                                            const std::string& focusCollectionGUID) const {
    return query<std::optional<Download>>([&](Tables& tables) -> Result<std::optional<Download>> {
        std::optional<Download> next;
        for (const auto& [condition, focus] :
             {std::pair("collection = ?2", focusCollectionGUID), {"album = ?2", focusAlbumGUID}, {"?2 != ''", "all"}})
            if (!next && !focus.empty())
                TRY(tables.run(formatText("SELECT collection, position FROM file WHERE scope = ?1 AND wanted = 1 AND "
                                          "%s ORDER BY rowid LIMIT 1",
                                          condition),
                               {focus}, [&](const auto& row) {
                                   next = {row.text(0), row.integer(1)};
                               }));
        // The file row has only the position, so the asset comes from the collection. If that has
        // no such asset, it stays empty.
        if (const auto collection = next ? TRY(tables.find(next->assetCollectionGUID)) : std::nullopt;
            collection && next->index < std::ssize(collection->assets))
            next->asset = collection->assets[next->index];
        return next;
    });
}

std::size_t Model::downloadCount() const {
    return query<std::size_t>([](Tables& tables) { return tables.count("file WHERE scope = ?1 AND wanted > 0"); });
}

std::vector<Download> Model::downloadsSetAside() const {
    return query<std::vector<Download>>([](Tables& tables) { return tables.downloads(setAsideForNow); });
}

// Each file is measured against the room by itself and not with the others: with room for 100, two
// files of 60 both stay wanted. std::cmp_greater compares the true values even if one type is
// unsigned, so a negative room is less than any size.
Result<void> Model::setAsideLargerThan(std::int64_t room) const {
    return change([&](Tables& tables) -> Result<void> {
        for (const Download& download : TRY(tables.downloads(wanted)))
            if (std::cmp_greater(download.asset.receipt.size, room)) TRY(tables.setAside(download));
        return {};
    });
}

Result<void> Model::setAside(const Download& download) const {
    return change([&](Tables& tables) { return tables.setAside(download); });
}

Result<void> Model::wantWhatWasSetAside() const {
    // Asked by a read, so that a call with nothing set aside needs no write transaction.
    if (downloadsSetAside().empty()) return {};
    return change([&](Tables& tables) {
        return tables.run("UPDATE file SET wanted = ?2 WHERE scope = ?1 AND wanted = ?3",
                          {int{wanted}, int{setAsideForNow}});
    });
}

// Without a file the path becomes empty and the download is given up: it is not offered again
// until wantAgain asks for it.
Result<void> Model::downloaded(const Download& download, const std::optional<Path>& file) const {
    return change([&](Tables& tables) {
        return tables.run(
            "UPDATE file SET wanted = 0, path = ?4 WHERE scope = ?1 AND collection = ?2 AND position = ?3",
            {download.assetCollectionGUID, download.index, tables.stored(file.value_or(Path()))});
    });
}

// Asks again for the published assets whose type shares a bit with the flags and whose file is not
// on the disk. An asset without a path counts as missing too, and an unknown GUID has no assets to
// go through.
Result<void> Model::wantAgain(const std::string& assetCollectionGUID, int typeFlags) const {
    return change([&](Tables& tables) -> Result<void> {
        const Item collection = TRY(tables.find(assetCollectionGUID)).value_or(Item());
        for (std::size_t index = 0; index < collection.assets.size(); ++index)
            if (const MSAsset& asset = collection.assets[index];
                collection.isPublished && (asset.type & typeFlags) && access(asset.path.c_str(), F_OK) != 0)
                TRY(tables.run(
                    "UPDATE file SET wanted = 1, path = '' WHERE scope = ?1 AND collection = ?2 AND position = ?3",
                    {assetCollectionGUID, index}));
        return {};
    });
}

Result<void> Model::markAlbumViewed(const std::string& albumGUID) const {
    return change([&](Tables& tables) {
        // The test of both columns picks the album's own row and leaves its contents unviewed.
        return tables.run("UPDATE object SET unviewed = 0 WHERE scope = ?1 AND GUID = ?2 AND album = ?2", {albumGUID});
    });
}

// Comments in the album keep their mark, for which markCommentsViewed is there.
Result<void> Model::markCollectionsViewed(const std::string& albumGUID) const {
    return change([&](Tables& tables) {
        return tables.run("UPDATE object SET unviewed = 0 WHERE scope = ?1 AND album = ?2 AND kind = ?3 AND unviewed",
                          {albumGUID, static_cast<int>(Kind::collection)});
    });
}

// The limit goes through the same millisOf as the stored dates, so a comment dated exactly upTo is
// included. Without a limit, INT64_MAX takes in every date.
Result<void> Model::markCommentsViewed(const std::string& assetCollectionGUID, std::optional<Date> upTo) const {
    return change([&](Tables& tables) {
        return tables.run(
            "UPDATE object SET unviewed = 0 WHERE scope = ?1 AND collection = ?2 AND ?2 != '' AND date <= ?3 AND "
            "unviewed",
            {assetCollectionGUID, upTo ? Tables::millisOf(*upTo) : INT64_MAX});
    });
}

Value Model::setting(const std::string& key) const {
    return query<Value>([&](Tables& tables) { return tables.setting(key); });
}

Result<void> Model::setSetting(const std::string& key, const Value& value) const {
    return change([&](Tables& tables) { return tables.setSetting(key, value); });
}

// Moves the rows that the same account has stored under other person IDs to this one. It runs only
// for the account's present ID, and ends early once the account is noted as the owner.
Result<void> Model::takeOverFormer() const {
    // One snapshot, so that the name, the identifier and the addresses belong together.
    const Facts facts = Facts().snapshot();
    const std::string account = facts.get(facts::accountName);
    if (personID != personIDOf(account, facts.get(facts::accountIdentifier)) || setting(accountKey) == Value(account))
        return {};
    const std::string addresses = toHex(sha256(join(ether::addressesOf(facts), "\n")));
    for (const std::string& former : personIDs(*file_, realm)) {
        const Model before(file_, realm, former);
        const Value owner = before.setting(accountKey);
        // Earlier versions noted no owner, but the epoch ends with his addresses.
        const bool isOwn = owner.isNull() ? former == account || before.position().epoch.ends_with(addresses)
                                          : owner == Value(account);
        if (former == personID || !isOwn) continue;
        // Each former ID moves in a transaction of its own. Where both scopes have a row with the
        // same key, OR REPLACE keeps the former one's.
        TRY(change([&](Tables& tables) -> Result<void> {
            for (const char* table : modelTables)
                TRY(tables.run(formatText("UPDATE OR REPLACE %s SET scope = ?1 WHERE scope = ?2", table),
                               {scopePrefix(realm) + former}));
            return {};
        }));
    }
    return setSetting(accountKey, account);
}

Result<void> Model::forget() const {
    return change([&](Tables& tables) -> Result<void> {
        // Comes before the tables are emptied, as dropWhere needs the file rows to find what to
        // unlink. The condition "1" is true for every object.
        TRY(tables.dropWhere("1"));
        for (const char* table : modelTables) TRY(tables.run(formatText("DELETE FROM %s WHERE scope = ?1", table)));
        return {};
    });
}

// UNION drops duplicates, so an ID comes once even if it has settings, objects and activities. A
// failed read gives an empty list.
std::vector<std::string> Model::personIDs(ModelFile& file, Realm realm) {
    std::vector<std::string> found;
    const std::string prefix = scopePrefix(realm);
    (void)file.use(Database::Access::read, [&](Database& database) {
        return database.run("SELECT scope FROM setting UNION SELECT scope FROM object UNION SELECT scope FROM activity",
                            {}, [&](const auto& row) -> Result<bool> {
                                if (row.text(0).starts_with(prefix)) found.push_back(row.text(0).substr(prefix.size()));
                                return true;
                            });
    });
    return found;
}

}  // namespace glimvar
