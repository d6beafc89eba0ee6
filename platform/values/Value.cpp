/*
 * Holds one value of several kinds in a variant, and dictionaries of such values as vectors sorted
 * by key. Dictionary lookups go through one binary search, so the constructors and operator[] have
 * to keep the keys ascending and unique. The typed reads of a dictionary rest on at(), which
 * answers an absent key with null, and on the conversions of Value. Equality and descriptions
 * descend through nested arrays, dictionaries and archived objects.
 */
#include "platform/values/Value.h"

#include <algorithm>
#include <charconv>
#include <ostream>

#include "platform/values/Text.h"

// Stops the build when a new kind would make each value larger; a big one belongs behind a
// pointer, as Archived is.
static_assert(sizeof(Value) == 40);

namespace {

// The first entry whose key is not less than the wanted one, or the end. That is also where a
// missing key has to be inserted, so callers must still compare the key.
template <class Entries>
auto placeOf(Entries& entries, std::string_view key) {
    return std::lower_bound(entries.begin(), entries.end(), key,
                            [](const Entry& entry, std::string_view wanted) { return entry.key.compare(wanted) < 0; });
}

// The elements of an initializer list are const, and a vector made from it directly would copy
// them. Here just the keys are copied, and the values are moved out through the mutable member.
std::vector<Entry> movedOut(std::initializer_list<Entry> literal) {
    std::vector<Entry> entries;
    entries.reserve(literal.size());
    for (const Entry& entry : literal) entries.emplace_back(entry.key, std::move(entry.value));
    return entries;
}

}  // namespace

Entry::Entry(std::string_view key, Value value) : key(key), value(std::move(value)) {}

// These are defined here because Entry is still incomplete where the header declares Dictionary,
// and a vector needs the whole type to copy or destroy its elements.
Dictionary::Dictionary() = default;
Dictionary::Dictionary(const Dictionary&) = default;
Dictionary::Dictionary(Dictionary&&) noexcept = default;
// The copy is complete before anything is replaced, so the other dictionary may lie inside this
// one, and a copy that throws leaves this one as it was.
Dictionary& Dictionary::operator=(const Dictionary& other) { return *this = Dictionary(other); }
Dictionary& Dictionary::operator=(Dictionary&&) noexcept = default;
Dictionary::~Dictionary() = default;

Dictionary::Dictionary(std::initializer_list<Entry> entries) : Dictionary(movedOut(entries)) {}

Dictionary::Dictionary(std::vector<Entry> entries) : entries_(std::move(entries)) {
    // Equal neighbours count as out of order too, so entries that pass are both sorted and unique,
    // and need no further work.
    const auto outOfOrder = [](const Entry& a, const Entry& b) { return a.key >= b.key; };
    if (std::adjacent_find(entries_.begin(), entries_.end(), outOfOrder) == entries_.end()) return;
    std::stable_sort(entries_.begin(), entries_.end(), [](const Entry& a, const Entry& b) { return a.key < b.key; });
    const auto sameKey = [](const Entry& a, const Entry& b) { return a.key == b.key; };
    // The stable sort left equal keys in their given order. Going backwards, unique() keeps the
    // last of each and gathers the survivors at the back; base() is the first of them. From a,
    // b=1, b=2 the front entry goes, and a, b=2 remain.
    entries_.erase(entries_.begin(), std::unique(entries_.rbegin(), entries_.rend(), sameKey).base());
}

std::string Dictionary::get(std::string_view key, const char* fallback) const {
    return get(key, std::string(fallback));
}

const Value& Dictionary::at(std::string_view key) const {
    // One null for all absent keys, so that a reference can be returned and get() and find() need
    // no test for absence.
    static const Value null;
    const auto place = placeOf(entries_, key);
    return place != entries_.end() && place->key == key ? place->value : null;
}

bool Dictionary::contains(std::string_view key) const {
    const auto place = placeOf(entries_, key);
    return place != entries_.end() && place->key == key;
}

Value& Dictionary::operator[](std::string_view key) {
    auto place = placeOf(entries_, key);
    // Inserting at the place found keeps the order. The key appears with a null value even if the
    // caller assigns nothing, and emplace() may move all entries, so the place is taken anew from
    // its answer.
    if (place == entries_.end() || place->key != key) place = entries_.emplace(place, key, Value());
    return place->value;
}

bool Dictionary::erase(std::string_view key) {
    if (!contains(key)) return false;
    entries_.erase(placeOf(entries_, key));
    return true;
}

void Dictionary::merge(const Dictionary& other) {
    // A value under the same key is replaced whole: dictionaries inside are not merged in their
    // turn.
    for (const Entry& entry : other) (*this)[entry.key] = entry.value;
}

std::size_t Dictionary::size() const { return entries_.size(); }
bool Dictionary::empty() const { return entries_.empty(); }
const Entry* Dictionary::begin() const { return entries_.data(); }
const Entry* Dictionary::end() const { return entries_.data() + entries_.size(); }

bool Dictionary::operator==(const Dictionary& other) const {
    // Both sides are sorted, so the order in which keys were added makes no difference.
    return std::equal(begin(), end(), other.begin(), other.end(),
                      [](const Entry& a, const Entry& b) { return a.key == b.key && a.value == b.value; });
}

std::string Dictionary::description() const {
    std::vector<std::string> pieces;
    for (const Entry& entry : entries_) pieces.push_back(entry.key + " = " + entry.value.description());
    return "{" + join(pieces, ", ") + "}";
}

Value::Value() = default;
Value::Value(const Value&) = default;
Value::Value(Value&&) noexcept = default;
Value::~Value() = default;

// Both go through a temporary, since the other value may lie inside this one.
Value& Value::operator=(const Value& other) { return *this = Value(other); }
Value& Value::operator=(Value&& other) noexcept {
    Value taken(std::move(other));
    storage_ = std::move(taken.storage_);
    return *this;
}

Value::Value(Exact, bool flag) : storage_(flag) {}
Value::Value(Exact, std::int64_t number) : storage_(number) {}
Value::Value(Exact, std::uint64_t number) : storage_(number) {}
Value::Value(Exact, double number) : storage_(number) {}
Value::Value(Exact, LiveObject object) {
    // An empty pointer leaves the value null, so that isNull() is true for it.
    if (object) storage_ = std::move(object);
}
Value::Value(const char* text) : storage_(std::string(text)) {}
Value::Value(std::string_view text) : storage_(std::string(text)) {}
Value::Value(std::string text) : storage_(std::move(text)) {}
Value::Value(Bytes bytes) : storage_(std::move(bytes)) {}
Value::Value(Date date) : storage_(date) {}
Value::Value(Uuid uuid) : storage_(uuid) {}
Value::Value(Array array) : storage_(std::move(array)) {}
Value::Value(Dictionary dictionary) : storage_(std::move(dictionary)) {}
Value::Value(Endpoint endpoint) : storage_(endpoint) {}
// Copies of this value share the one object, which is const for that reason. The pointer also lets
// Value be declared before Archived is complete.
Value::Value(Archived archived) : storage_(std::make_shared<const Archived>(std::move(archived))) {}

template <class T>
const T* Value::as() const {
    if constexpr (std::same_as<T, Archived>) {
        // Looks through the pointer, so that callers ask for Archived like any other kind.
        const auto* shared = std::get_if<std::shared_ptr<const Archived>>(&storage_);
        return shared ? shared->get() : nullptr;
    } else {
        return std::get_if<T>(&storage_);
    }
}
// The body above is known only here, so each kind needs its line in this list, or its use
// elsewhere does not link.
template const bool* Value::as() const;
template const std::int64_t* Value::as() const;
template const std::uint64_t* Value::as() const;
template const double* Value::as() const;
template const std::string* Value::as() const;
template const Bytes* Value::as() const;
template const Date* Value::as() const;
template const Uuid* Value::as() const;
template const Array* Value::as() const;
template const Dictionary* Value::as() const;
template const Endpoint* Value::as() const;
template const Archived* Value::as() const;
template const LiveObject* Value::as() const;

std::optional<std::int64_t> Value::toSigned() const {
    if (const auto* number = as<std::int64_t>()) return *number;
    if (const auto* flag = as<bool>()) return *flag;
    // -2^63 fits and 2^63 does not, hence the uneven bounds. Outside them the cast would be
    // undefined; NaN fails the comparisons as well. The cast cuts towards zero: 2.5 gives 2 and
    // -2.5 gives -2.
    if (const auto* real = as<double>(); real && *real >= -0x1p63 && *real < 0x1p63)
        return static_cast<std::int64_t>(*real);
    return {};
}

// A signed number gives nothing here: to() asks toSigned() first. What needs this one is a stored
// unsigned number, or a real from 2^63 upwards.
std::optional<std::uint64_t> Value::toUnsigned() const {
    if (const auto* number = as<std::uint64_t>()) return *number;
    if (const auto* real = as<double>(); real && *real >= 0 && *real < 0x1p64) return static_cast<std::uint64_t>(*real);
    return {};
}

std::optional<double> Value::toReal() const {
    if (const auto* real = as<double>()) return *real;
    // Whole numbers beyond 2^53 may be rounded, as a double cannot hold them all.
    if (const auto number = toSigned()) return static_cast<double>(*number);
    if (const auto number = toUnsigned()) return static_cast<double>(*number);
    return {};
}

bool Value::operator==(const Value& other) const {
    // Signed 5 and unsigned 5 part here. Past this line both hold the same kind, so std::get()
    // below cannot throw.
    if (storage_.index() != other.storage_.index()) return false;
    // Archived objects are compared by content. The general comparison below would compare their
    // pointers, as it does for live objects, which are equal only when they are the same object.
    if (const Archived* a = as<Archived>(), *b = other.as<Archived>(); a && b)
        return a->className == b->className && a->fields == b->fields;
    return std::visit([&]<class T>(const T& mine) { return mine == std::get<T>(other.storage_); }, storage_);
}

std::string Value::description() const {
    if (const auto* flag = as<bool>()) return *flag ? "true" : "false";
    if (const auto* number = as<std::int64_t>()) return std::to_string(*number);
    if (const auto* number = as<std::uint64_t>()) return std::to_string(*number);
    if (const auto* real = as<double>()) {
        char text[32];
        // Writes the shortest digits that read back as the same number, so 2.0 appears as 2, just
        // like a whole number.
        return {text, std::to_chars(text, text + sizeof text, *real).ptr};
    }
    if (const auto* text = as<std::string>()) return '"' + *text + '"';
    if (const auto* bytes = as<Bytes>()) return "<" + std::to_string(bytes->size()) + " bytes>";
    if (const auto* date = as<Date>()) return date->text();
    if (const auto* uuid = as<Uuid>()) return uuid->text();
    if (const auto* array = as<Array>()) {
        std::vector<std::string> pieces;
        for (const Value& element : *array) pieces.push_back(element.description());
        return "[" + join(pieces, ", ") + "]";
    }
    if (const auto* dictionary = as<Dictionary>()) return dictionary->description();
    if (const auto* archived = as<Archived>()) return archived->className + archived->fields.description();
    return as<Endpoint>() ? "<endpoint>" : as<LiveObject>() ? "<object>" : "null";
}

Array toArray(const std::vector<std::string>& texts) { return Array(texts.begin(), texts.end()); }

std::vector<std::string> textsIn(const Value& array) {
    std::vector<std::string> texts;
    if (const auto* elements = array.as<Array>())
        for (const Value& element : *elements)
            if (const auto* text = element.as<std::string>()) texts.push_back(*text);
    return texts;
}

// GoogleTest finds these two by their name and argument type, and prints the description when an
// expectation fails.
void PrintTo(const Value& value, std::ostream* out) { *out << value.description(); }
void PrintTo(const Dictionary& dictionary, std::ostream* out) { *out << dictionary.description(); }
