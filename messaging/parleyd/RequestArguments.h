#pragma once

#include "platform/values/RecordFields.h"

// What the arguments of a request may be, as one letter for each. docs/inside/messaging-client.md explains the letters.
namespace requestArguments {

// Whether there is one value for each letter, of its kind, with nothing but data and message items in it.
bool fit(const Array& arguments, std::string_view letters);

template <class T>
constexpr char letterOf() {
    if constexpr (recordFields::detail::isOptional<T>)
        return letterOf<typename T::value_type>();
    else if constexpr (std::is_enum_v<T>)
        return letterOf<std::underlying_type_t<T>>();
    else if constexpr (std::same_as<T, std::string>)
        return 's';
    else if constexpr (std::same_as<T, std::vector<std::string>>)
        return 'S';
    else if constexpr (std::same_as<T, Bytes>)
        return 'x';
    else if constexpr (std::same_as<T, Array> || recordFields::detail::isList<T>)
        return 'a';
    else if constexpr (std::same_as<T, Dictionary>)
        return 'd';
    else if constexpr (std::same_as<T, Date>)
        return 't';
    else if constexpr (std::same_as<T, double>)
        return 'n';
    else if constexpr (Archivable<T>)
        return 'm';
    else if constexpr (std::same_as<T, bool>)
        return 'b';
    else if constexpr (std::same_as<T, std::uint8_t>)
        return 'c';
    else if constexpr (std::same_as<T, std::uint32_t>)
        return 'u';
    else if constexpr (std::same_as<T, std::uint64_t>)
        return 'U';
    else if constexpr (std::same_as<T, std::int32_t>)
        return 'i';
    else if constexpr (std::same_as<T, std::int64_t>)
        return 'I';
    else {
        static_assert(std::same_as<T, Value>);
        return 'v';
    }
}

// Null, which all but the last five letters allow, is an empty T.
template <class T>
T decode(const Value& value) {
    return recordFields::detail::fromValue<T>(value).value_or(T{});
}

}  // namespace requestArguments
