#pragma once

#include "platform/values/Archive.h"

// A struct that travels or is stored lists its fields once:
//
//   static void fields(auto& bell, auto field) {
//       field("name", bell.name);
//       field("weight", bell.weight);
//   }
//
// Kondu then carries it as an argument, and encode() and decode() below make a dictionary of it and back. Those also
// take the list as a lambda of the same form. A field may be whatever a Value holds, an enum, an Error, an Archivable,
// another such struct, or an optional or vector of these. One that is missing or of another kind keeps its default.
namespace recordFields {

struct AnyField {
    void operator()(std::string_view, auto&) const {}
};

template <class T>
concept Listed = requires(T& record) {
    T::fields(record, AnyField());
};

Dictionary encode(const auto& record, auto list);
template <class Record>
Record decode(const Dictionary& fields, auto list);

template <Listed Record>
Dictionary encode(const Record& record) {
    return encode(record, [](auto& listed, auto field) { Record::fields(listed, field); });
}
template <Listed Record>
Record decode(const Dictionary& fields) {
    return decode<Record>(fields, [](auto& listed, auto field) { Record::fields(listed, field); });
}

namespace detail {

template <class T>
constexpr bool isOptional = false;
template <class T>
constexpr bool isOptional<std::optional<T>> = true;
template <class T>
constexpr bool isList = false;
template <class T>
constexpr bool isList<std::vector<T>> = !std::same_as<T, Value> && !std::same_as<T, std::uint8_t>;

template <class T>
Value toValue(const T& member) {
    if constexpr (isOptional<T>) {
        return member ? toValue(*member) : Value();
    } else if constexpr (isList<T>) {
        Array values;
        values.reserve(member.size());
        for (const auto& element : member) values.push_back(toValue(element));
        return values;
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<std::underlying_type_t<T>>(member);
    } else if constexpr (std::same_as<T, Error>) {
        return member ? archive(member) : Value();
    } else if constexpr (Archivable<T>) {
        return archive(member);
    } else if constexpr (Listed<T>) {
        return encode(member);
    } else {
        return member;
    }
}

template <class T>
std::optional<T> fromValue(const Value& value) {
    if constexpr (std::same_as<T, Value>) {
        return std::make_optional(value);
    } else if constexpr (isOptional<T>) {
        return std::make_optional(fromValue<typename T::value_type>(value));
    } else if constexpr (isList<T>) {
        if (const Array* values = value.as<Array>()) {
            T list;
            for (const Value& each : *values)
                if (auto element = fromValue<typename T::value_type>(each)) list.push_back(std::move(*element));
            return list;
        }
    } else if constexpr (std::is_enum_v<T>) {
        if (const auto number = value.to<std::underlying_type_t<T>>()) return static_cast<T>(*number);
    } else if constexpr (Archivable<T>) {
        return unarchive<T>(value);
    } else if constexpr (Listed<T>) {
        if (const Dictionary* fields = value.as<Dictionary>()) return decode<T>(*fields);
    } else {
        return value.to<T>();
    }
    return std::nullopt;
}

}  // namespace detail

Dictionary encode(const auto& record, auto list) {
    Dictionary fields;
    list(record, [&](std::string_view name, const auto& member) {
        if (Value value = detail::toValue(member); !value.isNull()) fields[name] = std::move(value);
    });
    return fields;
}

// Leaves the fields that the list does not name as they are.
void decodeInto(auto& record, const Dictionary& fields, auto list) {
    list(record, [&]<class T>(std::string_view name, T& member) {
        if (auto found = detail::fromValue<T>(fields.at(name))) member = std::move(*found);
    });
}

template <class Record>
Record decode(const Dictionary& fields, auto list) {
    Record record{};
    decodeInto(record, fields, list);
    return record;
}

}  // namespace recordFields
