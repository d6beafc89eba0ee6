#include "platform/settings/DynamicStore.h"

#include "platform/settings/Announcements.h"
#include "platform/settings/SettingsFile.h"

namespace {

SettingsFile storeFile(const Device& device) {
    return SettingsFile(device.runFolder() / "dynamic-store.plist", WhenDamaged::startAfresh);
}

}  // namespace

Value DynamicStore::copy(std::string_view key) const { return copyAll().at(key); }

Dictionary DynamicStore::copyAll() const { return storeFile(device_).read(); }

Result<void> DynamicStore::set(std::string_view key, Value value) const {
    return update(key, [&](Value& stored) { stored = std::move(value); });
}

Result<void> DynamicStore::update(std::string_view key, const std::function<void(Value&)>& change) const {
    bool differs = false;
    TRY(storeFile(device_).update([&](Dictionary& stored) {
        Value value = stored.at(key);
        change(value);
        differs = value != stored.at(key);
        if (value.isNull())
            stored.erase(key);
        else
            stored[key] = std::move(value);
    }));
    if (differs) announce(dynamicStoreChangedName);
    return {};
}

Subscription DynamicStore::watch(std::vector<std::string> keys, std::shared_ptr<Queue> queue, Task changed) const {
    const auto read = [store = *this, keys = std::move(keys)]() -> Value {
        const Dictionary all = store.copyAll();
        Array values;
        for (const std::string& key : keys) values.push_back(all.at(key));
        return values;
    };
    return observeAnnounced(dynamicStoreChangedName, std::move(queue), read, std::move(changed));
}
