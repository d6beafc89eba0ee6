#pragma once

#include "platform/values/Result.h"

// A class whose objects can lie in a Value as data, and so in messages and stored archives.
template <class T>
concept Archivable = requires(const T& object, const Dictionary& fields) {
    { T::className } -> std::convertible_to<std::string_view>;
    { object.encode() } -> std::same_as<Dictionary>;
    { T::decode(fields) } -> std::same_as<std::optional<T>>;
};

template <Archivable T>
Value archive(const T& object) {
    return Archived{std::string(T::className), object.encode()};
}

// Nothing when the value is no archived T, or one that T refuses.
template <Archivable T>
std::optional<T> unarchive(const Value& value) {
    const Archived* archived = value.as<Archived>();
    if (!archived || archived->className != T::className) return std::nullopt;
    return T::decode(archived->fields);
}

using ClassNames = std::vector<std::string_view>;

// Whether every archived object in the value, at any depth, is of an allowed class.
bool holdsOnlyClasses(const Value& value, const ClassNames& allowed);

// An archive for a file or a setting, and back. Reading refuses one that names any other class.
Bytes archivedData(const Value& root);
Result<Value> unarchivedValue(ByteView data, const ClassNames& allowed);
