/*
 * Copies a user info with its secrets replaced. Two functions call each other: one goes through a
 * dictionary's keys, the other descends into nested dictionaries, archived objects and arrays.
 */
#include "Cardstage/kit/KitLog.h"

#include <algorithm>

namespace {

constexpr std::string_view secretKeys[] = {"activationCode", "pin", "profileData", "psk"};

Value valueWithoutSecrets(const Value& value) {
    if (const auto* dictionary = value.as<Dictionary>()) return CSGWithoutSecrets(*dictionary);
    if (const auto* object = value.as<Archived>())
        return Archived{object->className, CSGWithoutSecrets(object->fields)};
    if (!value.as<Array>()) return value;
    Array shown;
    for (const Value& each : *value.as<Array>()) shown.push_back(valueWithoutSecrets(each));
    return shown;
}

}  // namespace

Dictionary CSGWithoutSecrets(const Dictionary& userInfo) {
    Dictionary shown;
    // Keys must match exactly, case included. A match hides the whole value, even a nested
    // dictionary.
    for (const auto& [key, value] : userInfo)
        shown[key] = std::ranges::count(secretKeys, key) ? Value("<private>") : valueWithoutSecrets(value);
    return shown;
}
