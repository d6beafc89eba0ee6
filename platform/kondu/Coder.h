/*
 * Turns C++ objects into Values and back, choosing the way by type at compile time. The primary
 * template covers enums, numbers, archivables, listed structs and what a Value holds directly; the
 * specialisations cover wrappers and containers and recurse into the coder of their element. A
 * misfit comes back as an empty optional, and containers and structs hand it straight up, so one
 * bad element rejects the whole. `allowed` travels down the same recursion to the coders that
 * check it.
 */
#pragma once

#include <map>
#include <set>

#include "platform/kondu/Interface.h"
#include "platform/queues/Time.h"
#include "platform/values/RecordFields.h"

// How arguments and results become values and back. They may be: booleans, numbers, enums, texts, Bytes, Date, Uuid,
// Duration, Endpoint, Error, Value, Array, Dictionary; an Archivable, or a shared_ptr to one; a struct that lists its
// `fields` (RecordFields.h), of which here each must fit; a shared_ptr to an interface or to an Object; optional,
// vector, set and map with text keys of any of these. Specialise Coder for a further type.
namespace kondu {

// `allowed` limits the archived objects inside what has no type of its own; errors always pass, and nullptr lets all
// pass.
bool holdsOnlyAllowed(const Value& value, const ClassList* allowed);

// decode() may empty the value, and answers nothing when it does not fit.
template <class T>
struct Coder {
    static Value encode(T object) {
        if constexpr (std::is_enum_v<T>) {
            return static_cast<std::underlying_type_t<T>>(object);
        } else if constexpr (Archivable<T>) {
            return archive(object);
        } else if constexpr (recordFields::Listed<T>) {
            Dictionary fields;
            // `object` is this function's own copy, so put() may move the members out of it
            // without robbing the caller.
            T::fields(object, [&](std::string_view name, auto& member) { put(fields[name], member); });
            return fields;
        } else {
            return Value(std::move(object));
        }
    }

    static std::optional<T> decode(Value& value, [[maybe_unused]] const ClassList* allowed) {
        if constexpr (std::is_enum_v<T>) {
            if (const auto number = value.to<std::underlying_type_t<T>>()) return static_cast<T>(*number);
        } else if constexpr (std::is_arithmetic_v<T>) {
            return value.to<T>();
        } else if constexpr (Archivable<T>) {
            return unarchive<T>(value);
        } else if constexpr (recordFields::Listed<T>) {
            Dictionary* fields = value.as<Dictionary>();
            T object{};
            // Starts false for a value that is no dictionary; the && below then skips take(), so
            // the null `fields` is not dereferenced. After a first misfit the other members are
            // still visited but no longer decoded.
            bool fits = fields != nullptr;
            T::fields(object, [&](std::string_view name, auto& member) {
                fits = fits && take((*fields)[name], member, allowed);
            });
            if (fits) return object;
        } else if (T* object = value.as<T>(); object && holdsOnlyAllowed(value, allowed)) {
            // Moving out is what leaves the value emptied, so the class check has to come before
            // it.
            return std::move(*object);
        }
        return std::nullopt;
    }

private:
    template <class Member>
    static void put(Value& value, Member& member) {
        value = Coder<Member>::encode(std::move(member));
    }
    template <class Member>
    static bool take(Value& value, Member& member, const ClassList* allowed) {
        auto decoded = Coder<Member>::decode(value, allowed);
        if (decoded) member = std::move(*decoded);
        return decoded.has_value();
    }
};

template <>
struct Coder<Value> {
    static Value encode(Value value);
    static std::optional<Value> decode(Value& value, const ClassList* allowed);
};

template <>
struct Coder<Error> {  // "no error" is null
    static Value encode(const Error& error);
    static std::optional<Error> decode(Value& value, const ClassList* allowed);
};

template <>
struct Coder<Duration> {  // nanoseconds
    static Value encode(Duration duration);
    static std::optional<Duration> decode(Value& value, const ClassList* allowed);
};

template <class T>
struct Coder<std::optional<T>> {
    static Value encode(std::optional<T> object) { return object ? Coder<T>::encode(std::move(*object)) : Value(); }
    // Two layers: the outer optional tells whether the value fits, the inner one whether there is
    // an object. For an optional number, null gives a full outer with an empty inner, 5 gives both
    // full, and a misfit gives an empty outer.
    static std::optional<std::optional<T>> decode(Value& value, const ClassList* allowed) {
        if (value.isNull()) return std::make_optional(std::optional<T>());
        auto object = Coder<T>::decode(value, allowed);
        if (!object) return std::nullopt;
        return std::make_optional(std::move(object));
    }
};

template <class List>
struct ListCoder {
    using T = typename List::value_type;

    static Value encode(const List& list) {
        Array array;
        array.reserve(list.size());
        for (const T& element : list) array.push_back(Coder<T>::encode(element));
        return array;
    }
    static std::optional<List> decode(Value& value, const ClassList* allowed) {
        Array* array = value.as<Array>();
        if (!array) return std::nullopt;
        List list;
        for (Value& element : *array) {
            auto object = Coder<T>::decode(element, allowed);
            if (!object) return std::nullopt;
            // Inserting at end() suits both vector and set: a vector appends, while a set takes it
            // as a hint and drops duplicates, so 1, 1, 2 decodes to a set of two.
            list.insert(list.end(), std::move(*object));
        }
        return list;
    }
};

// Vectors of Value and of bytes are left to the primary template, which gives them to a Value
// whole instead of element by element.
template <class T>
requires(!std::same_as<T, Value> && !std::same_as<T, std::uint8_t>) struct Coder<std::vector<T>>
    : ListCoder<std::vector<T>> {
};

template <class T, class Order>
struct Coder<std::set<T, Order>> : ListCoder<std::set<T, Order>> {};

template <class T, class Order>
struct Coder<std::map<std::string, T, Order>> {
    using Map = std::map<std::string, T, Order>;

    static Value encode(Map map) {
        std::vector<Entry> entries;
        // The map came by value, so its elements may be moved out, though not its const keys.
        for (auto& [key, element] : map) entries.emplace_back(key, Coder<T>::encode(std::move(element)));
        return Dictionary(std::move(entries));
    }
    static std::optional<Map> decode(Value& value, const ClassList* allowed) {
        const Dictionary* entries = value.as<Dictionary>();
        if (!entries) return std::nullopt;
        Map map;
        for (const Entry& entry : *entries) {
            auto object = Coder<T>::decode(entry.value, allowed);
            if (!object) return std::nullopt;
            // Keys that Order treats as equal collapse: emplace() keeps the first and drops the
            // later one.
            map.emplace(entry.key, std::move(*object));
        }
        return map;
    }
};

template <class T>
struct Coder<std::shared_ptr<T>> {
    using Plain = std::remove_const_t<T>;

    // An archivable travels as a copy, an Object as itself, and anything else must be an
    // interface, which travels as the target that receives its calls.
    static Value encode(std::shared_ptr<T> object) {
        if (!object) return {};
        if constexpr (Archivable<Plain>)
            return archive(*object);
        else if constexpr (std::derived_from<T, Object>)
            return object;
        else
            return targetOf<T>(std::move(object));
    }
    static std::optional<std::shared_ptr<T>> decode(Value& value, const ClassList*) {
        if (value.isNull()) return std::shared_ptr<T>();
        if constexpr (Archivable<Plain>) {
            // Makes a new object, so two pointers to one archivable arrive as two separate
            // objects.
            if (auto object = unarchive<Plain>(value)) return std::make_shared<T>(std::move(*object));
        } else if constexpr (std::derived_from<T, Object>) {
            if (auto object = value.object<T>()) return object;
        } else if (const auto target = value.object<Target>()) {
            return makeProxy<T>(target);
        }
        return std::nullopt;
    }
};

}  // namespace kondu
