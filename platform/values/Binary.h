#pragma once

#include "platform/values/Value.h"

// The compact form in which values cross IPC. docs/kondu.md describes it.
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

// Nothing when the data is malformed, nests deeper than valueDepthMax, or goes on after the value.
std::optional<Value> decode(ByteView data, ObjectCoder* objects = nullptr);
// Takes one value off the front of the data.
std::optional<Value> take(ByteView& data, ObjectCoder* objects = nullptr);

// How many containers lie inside each other: 0 for a number, 1 for an array of numbers.
int depthOf(const Value& value);

}  // namespace binary
