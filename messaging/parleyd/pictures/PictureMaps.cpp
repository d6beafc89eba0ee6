#include "messaging/parleyd/pictures/PictureMaps.h"

#include <algorithm>

namespace {

template <class T>
std::map<std::string, T> mapOf(const Value& dictionary) {
    std::map<std::string, T> map;
    for (const auto& [key, value] : dictionary.to<Dictionary>().value_or(Dictionary()))
        if (const T* wanted = value.template as<T>()) map[key] = *wanted;
    return map;
}

Dictionary dictionaryOf(const auto& map) {
    std::vector<Entry> entries;
    for (const auto& [key, value] : map) entries.emplace_back(key, value);
    return Dictionary(std::move(entries));
}

void removeKeysMatchingValue(PictureMaps::KeysByName& map, const std::string& value) {
    std::erase_if(map, [&](const auto& entry) { return entry.second == value; });
}

}  // namespace

PictureMaps PictureMaps::fromPropertyList(const Dictionary& root) {
    PictureMaps maps{.keyMap = mapOf<Date>(root.at("keys")), .customMap = mapOf<std::string>(root.at("custom"))};
    for (const auto& [service, names] : mapOf<Dictionary>(root.at("services")))
        maps.serviceMap[service] = mapOf<std::string>(names);
    return maps;
}

Dictionary PictureMaps::propertyList() const {
    Dictionary services;
    for (const auto& [service, names] : serviceMap) services[service] = dictionaryOf(names);
    return {{"services", services}, {"keys", dictionaryOf(keyMap)}, {"custom", dictionaryOf(customMap)}};
}

void PictureMaps::removeKey(const std::string& key) {
    for (auto& [service, names] : serviceMap) removeKeysMatchingValue(names, key);
    removeKeysMatchingValue(customMap, key);
    keyMap.erase(key);
}

std::vector<std::string> PictureMaps::_expiredKeys() const {
    std::vector<std::string> keys;
    if (keyMap.size() < keysMax) return keys;
    for (const auto& [key, lastUse] : keyMap) keys.push_back(key);
    std::ranges::stable_sort(keys, {}, [this](const std::string& key) { return keyMap.at(key); });
    keys.resize(keys.size() - keysKept);
    return keys;
}
