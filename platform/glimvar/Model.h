#pragma once

#include <mutex>

#include "platform/database/Database.h"
#include "platform/glimvar/Person.h"

namespace glimvar {

inline constexpr const char* retrySecondsKey = "retry-seconds";  // a setting that is there from a failure to a success
inline constexpr double retrySecondsMin = 60;

// A deed that waits for the service's answer.
struct Activity {
    std::int64_t serial = 0;
    Deed deed;  // its assets get their receipts one by one
    // After a refusal that is not for good it waits by itself. While these are set the service does not have it.
    std::optional<Date> notBefore, refusedAt;
    Error refusal;

    // A refusal in the future is one by a clock that ran ahead, and holds back nothing.
    std::optional<Date> waitsUntil(Date now) const { return refusedAt > now ? std::nullopt : notBefore; }
    bool isBeyondQuota() const { return !refusal || refusal.is(posix::domain, posix::quotaExceeded); }

    static void fields(auto& activity, auto field) {
        field("deed", activity.deed);
        field("not-before", activity.notBefore);
        field("refused-at", activity.refusedAt);
        field("refusal", activity.refusal);
    }
};

struct Download {
    std::string assetCollectionGUID;
    std::int64_t index = 0;
    MSAsset asset;
};

// The engines' one SQLite file, opened at its first use. For any thread.
class ModelFile {
public:
    ModelFile();

    Result<void> use(sql::Database::Access access, const std::function<Result<void>(sql::Database&)>& body);
    bool exists() const;
    Result<void> check();  // fails when it is there and cannot be read: all queries then find nothing

    const Path deviceFolder, path;

private:
    std::mutex mutex_;
    std::optional<sql::Database> database_;
};

// What the device knows of one person's stream or albums: objects, activities, files and settings. Cheap to make, and
// for any queue; that of the empty ID is always empty. Each change is one transaction; a query that fails is logged and
// finds nothing.
class Model {
public:
    using Kind = Item::Kind;

    Model(std::shared_ptr<ModelFile> file, Realm realm, std::string personID);

    std::optional<Item> find(const std::string& GUID, Kind kind = Kind::none) const;
    // The oldest first. Those of the stream lie in the album "".
    std::vector<std::string> albumGUIDs() const;
    std::vector<std::string> GUIDsIn(const std::string& albumGUID, Kind kind) const;
    std::vector<Item> items(Kind kind, const std::optional<std::string>& albumGUID = {}) const;  // in one album, or all
    std::vector<std::string> commentGUIDs(const std::string& assetCollectionGUID) const;
    std::vector<std::string> invitationGUIDs() const;

    // Activities. One that adds what is there already, or on its way, is passed over. One that removes something takes
    // back at once what waits to be added there, unless the service will refuse it.
    Result<void> enqueue(const std::vector<Deed>& deeds) const;
    // The first that need not wait, or else the one that waits the least. One that waits by itself holds up only what
    // builds on it; one beyond the quota also all that are added after it.
    std::optional<Activity> nextActivity(Date now) const;
    std::vector<Activity> activitiesThatWait(Date now) const;  // by themselves
    std::vector<Item> refusedItems() const;                    // photos and comments that the service has not taken
    std::size_t activityCount() const;
    bool hasEnqueuedActivities() const { return activityCount() > 0; }
    bool hasActivity(std::int64_t serial) const;
    Result<void> update(const Activity& activity) const;
    // Those that wait by themselves, but not for the quota, and were not tried within the last minute.
    Result<void> tryAgain(Date now) const;
    Result<void> settle(const Activity& activity, const ether::albums::Answer& answer) const;
    Result<void> dequeue(const std::vector<std::string>& GUIDs) const;  // what adds them
    Result<void> cancelActivities() const;

    // Changes. After beginReset() all that the service does not name again goes with its last page.
    Position position() const;
    Result<void> apply(const ether::albums::Answer& page) const;
    Result<void> beginReset() const;
    Result<void> addAnnounced(const Item& album) const;  // it stays only if the next poll brings it too
    Result<void> drop(const std::string& GUID) const;    // here, with all that lies in it

    std::optional<Download> nextDownload(const std::string& focusAlbumGUID = {},
                                         const std::string& focusCollectionGUID = {}) const;
    std::size_t downloadCount() const;  // with those that were set aside
    // Files that cannot be had just now, mostly for want of room: they hold up no other until they are wanted again.
    std::vector<Download> downloadsSetAside() const;
    Result<void> setAside(const Download& download) const;
    Result<void> setAsideLargerThan(std::int64_t room) const;
    Result<void> wantWhatWasSetAside() const;
    Result<void> downloaded(const Download& download,
                            const std::optional<Path>& file) const;  // nothing: it is not to be had
    Result<void> wantAgain(const std::string& assetCollectionGUID, int typeFlags) const;  // the files that are missing

    Result<void> markAlbumViewed(const std::string& albumGUID) const;
    Result<void> markCollectionsViewed(const std::string& albumGUID) const;
    Result<void> markCommentsViewed(const std::string& assetCollectionGUID, std::optional<Date> upTo) const;

    Value setting(const std::string& key) const;
    Result<void> setSetting(const std::string& key, const Value& value) const;  // null removes it

    // An account has another ID with each account server, and its own name without one. What it has here goes along.
    Result<void> takeOverFormer() const;
    Result<void> forget() const;
    static std::vector<std::string> personIDs(ModelFile& file, Realm realm);  // all of whom something is stored

    const Realm realm;
    const std::string personID;

private:
    class Tables;

    Result<void> change(const std::function<Result<void>(Tables&)>& body) const;
    template <class T>
    T query(const std::function<Result<T>(Tables&)>& body) const;

    const std::shared_ptr<ModelFile> file_;
};

}  // namespace glimvar
