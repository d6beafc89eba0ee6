#pragma once

#include <set>

#include "messaging/parleyd/pictures/PictureFolder.h"
#include "messaging/parleyd/pictures/PictureMaps.h"
#include "platform/log/Log.h"
#include "platform/queues/Timer.h"

struct IMDService;

inline constexpr Log pictureCache_log{"PictureCache"};
inline constexpr const char* kPictureCachePath = "Store/Caches/com.velmar.Messages/Pictures";  // in the device's folder

// Posted with the cache as its object, and with data, key and name.
inline constexpr const char* kPictureCacheAddedPictureNotification = "kPictureCacheAddedPictureNotification";
// Posted with the service as its object, and with the name; with its key unless it was removed.
inline constexpr const char* kPictureCacheNameChangedNotification = "kPictureCacheNameChangedNotification";
inline constexpr const char *kPictureCacheDataKey = "kPictureCacheDataKey",
                            *kPictureCacheHashKey = "kPictureCacheHashKey",
                            *kPictureCacheNameKey = "kPictureCacheNameKey";

std::string pictureKey(ByteView data);  // its SHA-1 digest; empty for no data

// Keeps the pictures that services attach to names. New ones are written a moment later and together, those not used
// for a week go at a prune, and after a minute without use it holds nothing in memory. Lives on the main queue.
class PictureCache {
public:
    static PictureCache* sharedPictureCache() { return nullptr; }  // no service of this daemon has pictures

    PictureCache();

    std::optional<Path> pictureCachePath() { return folder_.path(); }
    std::optional<Path> picturePathForKey(const std::string& key) { return folder_.pathForKey(key); }
    std::optional<Bytes> pictureForKey(const std::string& key);
    bool hasPictureForKey(const std::string& key);  // without a look at the disk

    std::string addPicture(Bytes data, const std::string& name, const IMDService* service);  // answers its key
    void addKey(const std::string& key, const std::string& name, const IMDService* service,
                const std::optional<Bytes>& data = {});
    void removeName(const std::string& name, const IMDService* service);
    std::optional<std::string> keyForName(const std::string& name, const IMDService* service);

    void addCustomKey(const std::string& customKey, const std::string& key);  // it is written with the next change
    std::optional<std::string> hashForCustomKey(const std::string& customKey);
    std::optional<Bytes> pictureForCustomKey(const std::string& customKey);

    void markName(const std::string& name, bool dirty);
    bool nameIsDirty(const std::string& name) const { return dirtySet_.contains(name); }

    void writePictureCache();
    void flushCache();  // writes it within some minutes
    void pruneCache();
    void syncMapFile();  // forgets the keys whose picture is nowhere

    // A disabled cache neither reads nor writes.
    bool pictureCacheEnabled() const { return folder_.enabled; }
    void setPictureCacheEnabled(bool enabled) { folder_.enabled = enabled; }

private:
    PictureMaps& _loadIfNeeded();
    void _purgeMap();
    void _setCachedData(Bytes data, const std::string& key);
    void _touchDataCache();
    void _clearDataCache();
    void _removeKey(const std::string& key);

    PictureFolder folder_;
    std::optional<PictureMaps> maps_;         // while they are loaded
    std::map<std::string, Bytes> dataCache_;  // added or read lately
    std::set<std::string> dirtySet_;
    Timer purgeTimer_, dataCacheTimer_, writeTimer_;
    const Subscription shutdown_;
};
