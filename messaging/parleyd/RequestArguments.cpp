/*
 * Checks the arguments of a request against a string of letters, one letter for each argument.
 * fit() asks two things of every value: isOfKind compares its outermost type with the letter, and
 * isPlainArgument walks down through everything inside it.
 */
#include "messaging/parleyd/RequestArguments.h"

#include <algorithm>

#include "platform/chatterbase/Names.h"

namespace {

// What is stored comes back inside other values, and must still fit a frame then.
constexpr int argumentDepthMax = valueDepthMax / 2;

// Data and message items only: no other class, no object of the client's, no endpoint.
bool isPlainArgument(const Value& value, int depthLeft = argumentDepthMax) {
    // Each level of nesting uses up one step, which also bounds the recursion. At 0 a container
    // passes only if it is empty: with one step left, [[]] is accepted and [[1]] is not.
    const auto isPlain = [&](const Value& inner) { return depthLeft > 0 && isPlainArgument(inner, depthLeft - 1); };
    if (const Array* array = value.as<Array>()) return std::ranges::all_of(*array, isPlain);
    if (const Dictionary* dictionary = value.as<Dictionary>())
        return std::ranges::all_of(*dictionary, isPlain, &Entry::value);
    if (const Archived* archived = value.as<Archived>())
        return archived->className == messageItemClassName &&
               std::ranges::all_of(archived->fields, isPlain, &Entry::value);
    return !value.as<LiveObject>() && !value.as<Endpoint>();
}

template <class T>
bool isWholeNumber(const Value& value) {
    // The first test keeps out a number stored as a floating-point value, even 2.0, which the
    // letter n would take. The second asks whether the integer converts to T.
    return (value.as<std::int64_t>() || value.as<std::uint64_t>()) && value.to<T>();
}

// Null passes for texts, containers, data, dates, n, m and v, but not for b and the integer
// letters, which need a value. An unknown letter fits nothing.
bool isOfKind(const Value& value, char letter) {
    const bool none = value.isNull();
    const Array* array = value.as<Array>();
    switch (letter) {
        case 's': return none || value.as<std::string>();
        // Every element must be a text: ["a", 1] holds one text among two elements and fails,
        // while an empty array passes.
        case 'S': return none || (array && textsIn(value).size() == array->size());
        case 'a': return none || array;
        case 'd': return none || value.as<Dictionary>();
        case 'x': return none || value.as<Bytes>();
        case 't': return none || value.as<Date>();
        case 'n': return none || value.to<double>();
        case 'm': return none || value.as<Archived>();
        case 'v': return true;
        // as() gives a pointer, so a stored false passes as well as true.
        case 'b': return value.as<bool>();
        case 'c': return isWholeNumber<std::uint8_t>(value);
        case 'u': return isWholeNumber<std::uint32_t>(value);
        case 'U': return isWholeNumber<std::uint64_t>(value);
        case 'i': return isWholeNumber<std::int32_t>(value);
        case 'I': return isWholeNumber<std::int64_t>(value);
    }
    return false;
}

}  // namespace

bool requestArguments::fit(const Array& arguments, std::string_view letters) {
    // Also fails when the lengths differ, so a missing or surplus argument is refused. Even v,
    // which takes every kind, still has to pass the walk.
    return std::ranges::equal(arguments, letters, [](const Value& value, char letter) {
        return isOfKind(value, letter) && isPlainArgument(value);
    });
}
