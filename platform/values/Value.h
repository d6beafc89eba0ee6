#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/values/Bytes.h"
#include "platform/values/Date.h"
#include "platform/values/Uuid.h"

class Value;
struct Entry;
struct Archived;
using Array = std::vector<Value>;

// How deep values from outside may nest.
inline constexpr int valueDepthMax = 64;

// Where an anonymous listener can be reached: the number of its owner's line to the launcher, and a random token.
struct Endpoint {
    std::uint64_t process = 0, token = 0;
    auto operator<=>(const Endpoint&) const = default;
};

// Base of everything that lies in a Value by reference. It means something only inside its process, unless a
// connection knows how to stand in for it.
struct Object {
    virtual ~Object() = default;
};
using LiveObject = std::shared_ptr<Object>;

// Text keys to values, as a vector sorted by key. Meant for messages: keep tables that grow in a std::map.
// What find() and operator[] answer does not outlive the next insertion.
class Dictionary {
public:
    Dictionary();
    Dictionary(std::initializer_list<Entry> entries);
    explicit Dictionary(std::vector<Entry> entries);  // sorts once; of equal keys the last wins
    Dictionary(const Dictionary&);
    Dictionary(Dictionary&&) noexcept;
    Dictionary& operator=(const Dictionary&);
    Dictionary& operator=(Dictionary&&) noexcept;
    ~Dictionary();

    // See Value::to(). The kind comes from the fallback: write std::int64_t{0} for sizes.
    template <class T>
    T get(std::string_view key, T fallback) const;
    std::string get(std::string_view key, const char* fallback) const;
    template <class T>
    const T* find(std::string_view key) const;    // nullptr: absent or of another kind
    const Value& at(std::string_view key) const;  // null when absent
    bool contains(std::string_view key) const;

    Value& operator[](std::string_view key);
    bool erase(std::string_view key);
    void merge(const Dictionary& other);  // the other's values win

    std::size_t size() const;
    bool empty() const;
    const Entry* begin() const;
    const Entry* end() const;

    bool operator==(const Dictionary& other) const;
    std::string description() const;

private:
    std::vector<Entry> entries_;
};

template <class T>
concept WholeNumber = std::integral<T> && !std::same_as<T, bool> && !std::same_as<T, char>;

// What messages, settings and property lists are made of. Signed 5 and unsigned 5 are different values but one
// number: compare numbers through to().
class Value {
public:
    Value();                                                       // null
    Value(std::same_as<bool> auto flag) : Value(Exact{}, flag) {}  // exact: no pointer or number becomes a boolean
    template <WholeNumber T>
    Value(T number) : Value(Exact{}, std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>{number}) {}
    Value(std::floating_point auto number) : Value(Exact{}, static_cast<double>(number)) {}
    Value(const char* text);
    Value(std::string_view text);
    Value(std::string text);
    Value(Bytes bytes);
    Value(Date date);
    Value(Uuid uuid);
    Value(Array array);
    Value(Dictionary dictionary);
    Value(Endpoint endpoint);
    Value(Archived archived);
    template <std::derived_from<Object> T>
    Value(std::shared_ptr<T> object) : Value(Exact{}, LiveObject(std::move(object))) {}  // nullptr gives null
    Value(std::nullptr_t) = delete;

    Value(const Value&);
    Value(Value&&) noexcept;
    Value& operator=(const Value&);
    Value& operator=(Value&&) noexcept;
    ~Value();

    bool isNull() const { return storage_.index() == 0; }

    // nullptr: another kind. T is bool, std::int64_t, std::uint64_t, double, std::string, Bytes, Date, Uuid, Array,
    // Dictionary, Endpoint, Archived or LiveObject.
    template <class T>
    const T* as() const;
    template <class T>
    T* as() {
        static_assert(!std::same_as<T, Archived>, "archived objects are shared: read them through a const Value");
        return const_cast<T*>(std::as_const(*this).template as<T>());
    }

    // A copy as T. Any number type reads any number that fits it, and a boolean as 1 or 0; a whole number type cuts
    // off decimals. bool reads only a boolean, since rights hang on it.
    template <class T>
    std::optional<T> to() const {
        if constexpr (WholeNumber<T>) {
            if (const auto number = toSigned(); number && std::in_range<T>(*number)) return static_cast<T>(*number);
            if (const auto number = toUnsigned(); number && std::in_range<T>(*number)) return static_cast<T>(*number);
        } else if constexpr (std::floating_point<T>) {
            if (const auto number = toReal()) return static_cast<T>(*number);
        } else {
            if (const T* found = as<T>()) return *found;
        }
        return std::nullopt;
    }

    template <std::derived_from<Object> T>
    std::shared_ptr<T> object() const {  // nullptr: no live object of that class
        const LiveObject* live = as<LiveObject>();
        return live ? std::dynamic_pointer_cast<T>(*live) : nullptr;
    }

    bool operator==(const Value& other) const;
    std::string description() const;  // on one line; bytes as their length only

private:
    struct Exact {};
    Value(Exact, bool flag);
    Value(Exact, std::int64_t number);
    Value(Exact, std::uint64_t number);
    Value(Exact, double number);
    Value(Exact, LiveObject object);

    std::optional<std::int64_t> toSigned() const;
    std::optional<std::uint64_t> toUnsigned() const;
    std::optional<double> toReal() const;

    std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, Bytes, Date, Uuid, Array,
                 Dictionary, Endpoint, std::shared_ptr<const Archived>, LiveObject>
        storage_;
};

struct Entry {
    std::string key;
    mutable Value value;  // mutable, so that the values of a literal are moved out of it and not copied

    Entry(std::string_view key, Value value);
};

// An object of a named class, as data. See Archive.h.
struct Archived {
    std::string className;
    Dictionary fields;
};

template <class T>
T Dictionary::get(std::string_view key, T fallback) const {
    return at(key).to<T>().value_or(std::move(fallback));
}

template <class T>
const T* Dictionary::find(std::string_view key) const {
    return at(key).as<T>();
}

Array toArray(const std::vector<std::string>& texts);
std::vector<std::string> textsIn(const Value& array);  // leaves out what is no text; empty for what is no array

void PrintTo(const Value& value, std::ostream* out);
void PrintTo(const Dictionary& dictionary, std::ostream* out);
