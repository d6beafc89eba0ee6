/*
 * Turns a tree of values into compact bytes and back. A value is a one-byte tag and what belongs
 * to it: little-endian numbers of 8 bytes, or a count of 4 bytes followed by bytes, elements or
 * entries. Writer and Reader follow the same layout and the extent functions calculate its size
 * without encoding, so a change of format has to be made in all three. Reading is bounded by the
 * input's length, the nesting depth and a budget of values that all levels share; after a fault it
 * unwinds and take returns nothing.
 */
#include "platform/values/Binary.h"

#include <algorithm>
#include <bit>

namespace binary {
namespace {

// The position in this list is the byte that is written, from 0 for null to 15 for
// receiversObject. Inserting or reordering tags would change the meaning of stored archives.
enum class Tag : std::uint8_t {
    null,
    no,
    yes,
    signedNumber,
    unsignedNumber,
    real,
    text,
    bytes,
    date,
    uuid,
    array,
    dictionary,
    endpoint,
    archived,
    sendersObject,
    receiversObject,
};

constexpr std::size_t tagSize = 1, countSize = 4, numberSize = 8;

// A count alone reserves no more than this.
constexpr std::size_t reservedMax = 1024;

struct Writer {
    Bytes& out;
    ObjectCoder* objects;

    void tag(Tag tag) { out.push_back(static_cast<std::uint8_t>(tag)); }
    void count(std::size_t count) { appendLittleEndian(out, count, countSize); }
    void number(Tag kind, std::uint64_t bits) {
        tag(kind);
        appendLittleEndian(out, bits, numberSize);
    }
    // The text "hi" becomes 02 00 00 00 68 69.
    void counted(ByteView bytes) {
        count(bytes.size());
        append(out, bytes);
    }
    // Shared by dictionaries and archived objects, which write their own tags before it. A key
    // needs no tag, as it is always text.
    void entries(const Dictionary& dictionary) {
        count(dictionary.size());
        for (const Entry& entry : dictionary) {
            counted(asBytes(entry.key));
            write(entry.value);
        }
    }
    void write(const Dictionary& dictionary) {
        tag(Tag::dictionary);
        entries(dictionary);
    }
    void write(const Array& array) {
        tag(Tag::array);
        count(array.size());
        for (const Value& element : array) write(element);
    }
    // Signed and unsigned numbers have separate tags, so that each comes back as the type it was.
    void write(const Value& value) {
        if (const auto* text = value.as<std::string>()) {
            tag(Tag::text);
            counted(asBytes(*text));
        } else if (const auto* whole = value.as<std::int64_t>()) {
            number(Tag::signedNumber, static_cast<std::uint64_t>(*whole));
        } else if (const auto* natural = value.as<std::uint64_t>()) {
            number(Tag::unsignedNumber, *natural);
        } else if (const auto* flag = value.as<bool>()) {
            tag(*flag ? Tag::yes : Tag::no);
        } else if (const auto* dictionary = value.as<Dictionary>()) {
            write(*dictionary);
        } else if (const auto* array = value.as<Array>()) {
            write(*array);
        } else if (const auto* bytes = value.as<Bytes>()) {
            tag(Tag::bytes);
            counted(*bytes);
        } else if (const auto* real = value.as<double>()) {
            number(Tag::real, std::bit_cast<std::uint64_t>(*real));
        } else if (const auto* date = value.as<Date>()) {
            number(Tag::date, std::bit_cast<std::uint64_t>(date->since1970));
        } else if (const auto* uuid = value.as<Uuid>()) {
            tag(Tag::uuid);
            // Without a count, since the length is fixed.
            append(out, uuid->bytes);
        } else if (const auto* endpoint = value.as<Endpoint>()) {
            number(Tag::endpoint, endpoint->process);
            appendLittleEndian(out, endpoint->token, numberSize);
        } else if (const auto* archived = value.as<Archived>()) {
            tag(Tag::archived);
            counted(asBytes(archived->className));
            entries(archived->fields);
        } else if (const auto* live = value.as<LiveObject>();
                   const auto reference = live && objects ? objects->referenceFor(*live) : std::nullopt) {
            // The owner is named from the writer's side. Reader passes it on in the same words,
            // and leaves it to its ObjectCoder to see it from the other side.
            const bool mine = reference->owner == ObjectReference::Owner::sender;
            number(mine ? Tag::sendersObject : Tag::receiversObject, reference->number);
        } else {
            tag(Tag::null);
        }
    }
};

// After the first fault every read answers nothing, and `failed` tells.
struct Reader {
    // The view and the budget are the caller's own: reading moves the one forward and lowers the
    // other, even when it fails later on.
    ByteView& in;
    std::size_t& valuesLeft;
    ObjectCoder* objects;
    bool failed = false;

    // A read that is too long takes nothing and gives an empty view, which the number readers turn
    // into 0. Otherwise the front is cut off the input and returned.
    ByteView bytes(std::size_t size) {
        failed = failed || size > in.size();
        if (failed) return {};
        return std::exchange(in, in.subspan(size)).first(size);
    }
    std::uint64_t number() { return readLittleEndian(bytes(numberSize)); }
    std::size_t count() { return readLittleEndian(bytes(countSize)); }
    // Points into the input, so it is valid only as long as those bytes are.
    std::string_view text() { return asText(bytes(count())); }
    // Each element takes at least one byte and one value of the budget, so a larger count is
    // refused before any work: with 10 bytes left, a count of 11 fails. Containers may nest
    // valueDepthMax deep; one more fails, even if it is empty.
    std::size_t elementCount(int depth) {
        const std::size_t elements = count();
        failed = failed || depth >= valueDepthMax || elements > std::min(in.size(), valuesLeft);
        return failed ? 0 : elements;
    }
    Array array(int depth) {
        std::size_t left = elementCount(depth);
        Array elements;
        // An element takes more room in memory than its single byte of input may suggest, so a
        // large array has to grow as its elements really arrive.
        elements.reserve(std::min(left, reservedMax));
        while (left-- && !failed) elements.push_back(read(depth + 1));
        return elements;
    }
    Dictionary dictionary(int depth) {
        std::size_t left = elementCount(depth);
        std::vector<Entry> entries;
        entries.reserve(std::min(left, reservedMax));
        while (left-- && !failed) {
            // The key needs a statement of its own: as arguments of one call, key and value could
            // be read in either order.
            const std::string_view key = text();
            entries.emplace_back(key, read(depth + 1));
        }
        return Dictionary(std::move(entries));
    }
    Value object(ObjectReference::Owner owner) {
        const ObjectReference reference{owner, number()};
        // The number has been read by now even without a coder, so the next value starts at the
        // right place.
        if (failed || !objects) return {};
        LiveObject live = objects->objectFor(reference);
        failed = !live;
        return live;
    }
    Value read(int depth) {
        // Tested before the subtraction, as an unsigned 0 would wrap round to a huge budget.
        failed = failed || valuesLeft == 0;
        if (failed) return {};
        --valuesLeft;
        // At the end of the input this reads as 0, the tag for null, but failed is set by then and
        // the result is thrown away.
        switch (static_cast<Tag>(readLittleEndian(bytes(tagSize)))) {
            case Tag::null: return {};
            case Tag::no: return false;
            case Tag::yes: return true;
            case Tag::signedNumber: return static_cast<std::int64_t>(number());
            case Tag::unsignedNumber: return number();
            case Tag::real: return std::bit_cast<double>(number());
            case Tag::text: return text();
            case Tag::bytes: {
                const ByteView data = bytes(count());
                return Bytes(data.data(), data.data() + data.size());
            }
            case Tag::date: return Date{std::bit_cast<double>(number())};
            case Tag::uuid: {
                Uuid uuid;
                std::ranges::copy(bytes(uuid.bytes.size()), uuid.bytes.begin());
                return uuid;
            }
            case Tag::array: return array(depth);
            case Tag::dictionary: return dictionary(depth);
            // Braces evaluate from left to right, so the process is read before the token, as they
            // were written. The class name and fields below rely on this too.
            case Tag::endpoint: return Endpoint{number(), number()};
            case Tag::archived: return Archived{std::string(text()), dictionary(depth)};
            case Tag::sendersObject: return object(ObjectReference::Owner::sender);
            case Tag::receiversObject: return object(ObjectReference::Owner::receiver);
        }
        // Reached by a tag byte above 15.
        failed = true;
        return {};
    }
};

// A live object is counted as a number of 8 bytes, the most it can take, since whether it gets a
// reference is known only when writing.
std::size_t sizeAfterTag(const Value& scalar) {
    if (const auto* text = scalar.as<std::string>()) return countSize + text->size();
    if (const auto* bytes = scalar.as<Bytes>()) return countSize + bytes->size();
    if (const auto* uuid = scalar.as<Uuid>()) return uuid->bytes.size();
    if (scalar.as<Endpoint>()) return 2 * numberSize;
    return scalar.isNull() || scalar.as<bool>() ? 0 : numberSize;
}

// For an array of two numbers, the inside has depth 0, 2 values and 2 * 9 = 18 bytes. The array
// then has depth 1, 3 values and 1 + 4 + 18 = 23 bytes.
Extent containerAround(const Extent& inside) {
    return {inside.depth + 1, inside.values + 1, tagSize + countSize + inside.size};
}

}  // namespace

Bytes encode(const Value& value) {
    Bytes out;
    encode(value, out);
    return out;
}

void encode(const Value& value, Bytes& out, ObjectCoder* objects) { Writer{out, objects}.write(value); }
void encode(const Array& array, Bytes& out, ObjectCoder* objects) { Writer{out, objects}.write(array); }
void encode(const Dictionary& dictionary, Bytes& out, ObjectCoder* objects) { Writer{out, objects}.write(dictionary); }

// Both parameters are copies that take uses up, so data is afterwards what follows the value, and
// must be empty.
std::optional<Value> decode(ByteView data, std::size_t valuesMax) {
    auto value = take(data, valuesMax);
    if (!data.empty()) return {};
    return value;
}

std::optional<Value> take(ByteView& data, std::size_t& valuesLeft, ObjectCoder* objects) {
    Reader reader{data, valuesLeft, objects};
    Value value = reader.read(0);
    if (reader.failed) return {};
    return value;
}

// Joins neighbours, not a container and its content: depths of 1 and 3 give 3, while values and
// sizes add up.
void Extent::add(const Extent& other) {
    depth = std::max(depth, other.depth);
    values += other.values;
    size += other.size;
}

Extent extentOf(const Dictionary& dictionary) {
    Extent inside;
    for (const Entry& entry : dictionary) {
        inside.add(extentOf(entry.value));
        // A key adds its count and its characters, but is no value. A dictionary with only "a" set
        // to true takes 5 + 1 + 5 = 11 bytes and counts as 2 values.
        inside.size += countSize + entry.key.size();
    }
    return containerAround(inside);
}

Extent extentOf(const Value& value) {
    if (const auto* dictionary = value.as<Dictionary>()) return extentOf(*dictionary);
    if (const auto* array = value.as<Array>()) {
        Extent inside;
        for (const Value& element : *array) inside.add(extentOf(element));
        return containerAround(inside);
    }
    if (const auto* archived = value.as<Archived>()) {
        // An archived object is one container together with its fields, as in Reader, which reads
        // them at the object's own depth. Only the class name comes on top.
        Extent extent = extentOf(archived->fields);
        extent.size += countSize + archived->className.size();
        return extent;
    }
    return {.values = 1, .size = tagSize + sizeAfterTag(value)};
}

}  // namespace binary
