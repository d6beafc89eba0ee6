#pragma once

#include "platform/values/Archive.h"

// Archives a plain struct from one list of its fields: `[](auto& record, auto field) { field("name", record.name); }`.
// A field that is missing or of another kind keeps its default.
namespace recordFields {

inline Value toValue(const std::vector<std::string>& texts) { return toArray(texts); }
template <class T>
Value toValue(const T& member) {
    if constexpr (Archivable<T>)
        return archive(member);
    else
        return member;
}
template <class T>
Value toValue(const std::optional<T>& member) {
    return member ? toValue(*member) : Value();
}

inline void assign(std::vector<std::string>& member, const Value& value) { member = textsIn(value); }
template <class T>
void assign(T& member, const Value& value) {
    member = value.to<T>().value_or(member);
}
template <class T>
void assign(std::optional<T>& member, const Value& value) {
    if constexpr (Archivable<T>)
        member = unarchive<T>(value);
    else
        member = value.to<T>();
}

Dictionary encode(const auto& record, auto list) {
    Dictionary fields;
    list(record, [&](std::string_view name, const auto& member) {
        if (Value value = toValue(member); !value.isNull()) fields[name] = std::move(value);
    });
    return fields;
}

template <class Record>
Record decode(const Dictionary& fields, auto list) {
    Record record;
    list(record, [&](std::string_view name, auto& member) { assign(member, fields.at(name)); });
    return record;
}

}  // namespace recordFields
