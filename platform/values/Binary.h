#pragma once

#include "platform/values/Value.h"

// The compact form in which values cross IPC. docs/inside/kondu.md describes it.
namespace binary {

// A live object as a connection numbers it, in the sender's words.
struct ObjectReference {
    enum class Owner : std::uint8_t { sender, receiver } owner;
    std::uint64_t number;
};

// Stands in for live objects. Without one they are written, and read, as null.
struct ObjectCoder {
    virtual ~ObjectCoder() = default;
    virtual std::optional<ObjectReference> referenceFor(const LiveObject& object) = 0;  // nothing: written as null
    virtual LiveObject objectFor(ObjectReference reference) = 0;  // nullptr: the input is malformed
};

Bytes encode(const Value& value);
void encode(const Value& value, Bytes& out, ObjectCoder* objects = nullptr);  // appends
void encode(const Array& array, Bytes& out, ObjectCoder* objects = nullptr);
void encode(const Dictionary& dictionary, Bytes& out, ObjectCoder* objects = nullptr);

// A value takes 40 bytes in memory and as little as one on the wire, so what is decoded in one go holds no more values
// than this, containers and all that lies inside them counted.
inline constexpr std::size_t valueCountMax = 1 << 19;

// Nothing when the data is malformed, nests deeper than valueDepthMax, holds too many values, or goes on after the
// value. For a stranger's bytes, `valuesMax` is what an honest message of that kind needs.
std::optional<Value> decode(ByteView data, std::size_t valuesMax = valueCountMax);
// Takes one value off the front of the data, and what it holds off `valuesLeft`.
std::optional<Value> take(ByteView& data, std::size_t& valuesLeft, ObjectCoder* objects = nullptr);

// Of one value, or of several side by side.
struct Extent {
    void add(const Extent& other);
    bool isDecodable() const { return depth <= valueDepthMax && values <= valueCountMax; }
    std::size_t memory() const { return size + values * sizeof(Value); }  // roughly, once decoded

    int depth = 0;  // how many containers lie inside each other: 0 for a number, 1 for an array of numbers
    std::size_t values = 0;
    std::size_t size = 0;  // encoded; less where live objects are written as null
};
Extent extentOf(const Value& value);
Extent extentOf(const Dictionary& dictionary);

}  // namespace binary
