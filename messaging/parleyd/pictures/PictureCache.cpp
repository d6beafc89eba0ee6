#include "messaging/parleyd/pictures/PictureCache.h"

#include "platform/chatter/IMDServiceController.h"
#include "platform/chatterbase/Names.h"
#include "platform/crypto/Digest.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/SettingsFile.h"
#include "platform/values/PropertyList.h"

namespace {

constexpr Duration mapsIdleLimit = 60s, dataCacheIdleLimit = 15s, mapWriteDelay = 360s;
constexpr std::size_t dataCacheCountMax = 6000;
constexpr double pictureLifeDays = 7, replacedPictureAgeDays = 6;

Date daysAgo(double days) { return Program::current().engine.wallTime().plusSeconds(-days * Date::secondsPerDay); }

std::optional<std::string> entryOf(const PictureMaps::KeysByName& map, const std::string& name) {
    const auto found = map.find(name);
    return found == map.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

std::string pictureKey(ByteView data) { return data.empty() ? "" : toHex(sha1(data)); }

PictureCache::PictureCache()
    : purgeTimer_(Program::current().mainQueue, [this] { _purgeMap(); }),
      dataCacheTimer_(Program::current().mainQueue, [this] { _clearDataCache(); }),
      writeTimer_(Program::current().mainQueue, [this] { writePictureCache(); }),
      shutdown_(NotificationCenter::current()->observe(
          IMDaemonWillShutdownNotification, [this](const Notification&) { setPictureCacheEnabled(false); })) {}

PictureMaps& PictureCache::_loadIfNeeded() {
    pictureCache_log.debug("Setting purge timer for %f seconds from now", toSeconds(mapsIdleLimit));
    purgeTimer_.arm(mapsIdleLimit);
    if (maps_) return *maps_;
    const std::optional<Path> file = folder_.mapPath();
    maps_ = PictureMaps::fromPropertyList(file ? SettingsFile(*file).read() : Dictionary());
    syncMapFile();
    return *maps_;
}

void PictureCache::_purgeMap() {
    pictureCache_log.info("*** Purging picture cache");
    writePictureCache();
    maps_.reset();
    dirtySet_.clear();
}

std::optional<Bytes> PictureCache::pictureForKey(const std::string& key) {
    PictureMaps& maps = _loadIfNeeded();
    if (const auto cached = dataCache_.find(key); cached != dataCache_.end()) {
        _touchDataCache();
        return cached->second;
    }
    if (!picturePathForKey(key)) return std::nullopt;
    const std::optional<Bytes> data = folder_.read(key);
    if (!data) {
        _removeKey(key);
        return std::nullopt;
    }
    maps.keyMap[key] = daysAgo(0);
    _setCachedData(*data, key);
    return data;
}

bool PictureCache::hasPictureForKey(const std::string& key) {
    return _loadIfNeeded().keyMap.contains(key) || dataCache_.contains(key);
}

std::string PictureCache::addPicture(Bytes data, const std::string& name, const IMDService* service) {
    _loadIfNeeded();
    const std::string key = pictureKey(data);
    if (key.empty()) return key;
    _setCachedData(data, key);
    pictureCache_log.info("Adding picture %@ for name %@", key, name);
    if (name.empty() || !service) return key;
    addKey(key, name, service);
    NotificationCenter::current()->post(
        kPictureCacheAddedPictureNotification, this,
        {{kPictureCacheDataKey, std::move(data)}, {kPictureCacheHashKey, key}, {kPictureCacheNameKey, name}});
    return key;
}

void PictureCache::addKey(const std::string& key, const std::string& name, const IMDService* service,
                          const std::optional<Bytes>& data) {
    PictureMaps& maps = _loadIfNeeded();
    if (key.empty() || name.empty() || !service) return;
    dirtySet_.erase(name);
    const std::optional<std::string> oldKey = keyForName(name, service);
    if (oldKey == key) return;

    pictureCache_log.info("Adding name %@ for key %@", name, key);
    if (oldKey) maps.keyMap[*oldKey] = daysAgo(replacedPictureAgeDays);
    if (maps.keyMap.size() > PictureMaps::keysMax) pruneCache();
    maps.serviceMap[service->internalName][name] = key;
    maps.keyMap[key] = daysAgo(0);
    flushCache();

    Dictionary change{{kPictureCacheNameKey, name}, {kPictureCacheHashKey, key}};
    if (data) change[kPictureCacheDataKey] = *data;
    NotificationCenter::current()->post(kPictureCacheNameChangedNotification, service, std::move(change));
}

void PictureCache::removeName(const std::string& name, const IMDService* service) {
    PictureMaps& maps = _loadIfNeeded();
    if (name.empty()) return;
    pictureCache_log.info("Removing name %@", name);
    if (service) maps.serviceMap[service->internalName].erase(name);
    dirtySet_.erase(name);
    flushCache();
    NotificationCenter::current()->post(kPictureCacheNameChangedNotification, service, {{kPictureCacheNameKey, name}});
}

std::optional<std::string> PictureCache::keyForName(const std::string& name, const IMDService* service) {
    PictureMaps& maps = _loadIfNeeded();
    return service ? entryOf(maps.serviceMap[service->internalName], name) : std::nullopt;
}

void PictureCache::addCustomKey(const std::string& customKey, const std::string& key) {
    pictureCache_log.info("Adding Custom Key %@ for key %@", customKey, key);
    _loadIfNeeded().customMap[customKey] = key;
}

std::optional<std::string> PictureCache::hashForCustomKey(const std::string& customKey) {
    return entryOf(_loadIfNeeded().customMap, customKey);
}

std::optional<Bytes> PictureCache::pictureForCustomKey(const std::string& customKey) {
    return pictureForKey(hashForCustomKey(customKey).value_or(""));
}

void PictureCache::markName(const std::string& name, bool dirty) {
    _loadIfNeeded();
    if (dirty)
        dirtySet_.insert(name);
    else
        dirtySet_.erase(name);
}

void PictureCache::_setCachedData(Bytes data, const std::string& key) {
    if (dataCache_.size() > dataCacheCountMax) {
        pictureCache_log.info("max number of cache values reached: %d", dataCacheCountMax);
        _clearDataCache();
    }
    pictureCache_log.debug("setting cached data for key: %@", key);
    dataCache_[key] = std::move(data);
    _touchDataCache();
}

void PictureCache::_touchDataCache() {
    pictureCache_log.debug("Touching data cache");
    dataCacheTimer_.arm(dataCacheIdleLimit);
}

void PictureCache::_clearDataCache() {
    dataCacheTimer_.cancel();
    if (dataCache_.empty()) return;
    pictureCache_log.info("Writing %d images to cache", dataCache_.size());
    for (auto& [key, data] : dataCache_) folder_.write(key, std::move(data));
    pictureCache_log.info("Purging %d images from the temporary cache", dataCache_.size());
    dataCache_.clear();
}

void PictureCache::_removeKey(const std::string& key) {
    pictureCache_log.info("Removing key %@", key);
    _loadIfNeeded().removeKey(key);
    flushCache();
}

void PictureCache::flushCache() {
    if (!writeTimer_.armed()) writeTimer_.arm(mapWriteDelay);
}

void PictureCache::writePictureCache() {
    writeTimer_.cancel();
    pictureCache_log.info("Writing picture cache");
    _clearDataCache();
    if (!pictureCacheEnabled() || !maps_) return;
    syncMapFile();
    const Result<Bytes> content = plist::write(maps_->propertyList());
    if (const std::optional<Path> file = folder_.mapPath(); file && content) (void)replaceFile(*file, *content);
}

void PictureCache::syncMapFile() {
    if (!pictureCacheEnabled() || !maps_) return;
    std::erase_if(maps_->keyMap,
                  [this](const auto& entry) { return !dataCache_.contains(entry.first) && !folder_.has(entry.first); });
}

// A file whose key has no date stays; so do all while the maps are not loaded.
void PictureCache::pruneCache() {
    if (!pictureCacheEnabled() || !maps_) return;
    const Date cutOff = daysAgo(pictureLifeDays);
    const std::vector<std::string> oldest = maps_->_expiredKeys();
    const std::set<std::string> expired(oldest.begin(), oldest.end());
    pictureCache_log.info("Pruning old pictures from cache");
    for (const Path& file : folder_.pictureFiles()) {
        const std::string key = file.stem();
        const auto lastUse = maps_->keyMap.find(key);
        if (lastUse == maps_->keyMap.end() || (lastUse->second >= cutOff && !expired.contains(key))) continue;
        _removeKey(key);
        folder_.remove(file);
    }
    if (std::erase_if(maps_->customMap, [this](const auto& entry) { return !maps_->keyMap.contains(entry.second); }))
        flushCache();
}
