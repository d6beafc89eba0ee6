/*
 * Turns a value into a property list and back by choosing between the binary and the XML
 * functions. Writing first checks the whole tree with canHold(), on which the writers rely.
 * Reading picks the form from the first bytes and hands on the caller's bound.
 */
#include "platform/values/PropertyList.h"

#include <algorithm>

#include "platform/values/PropertyListForms.h"

namespace plist {
namespace {

bool canHold(const Value& value, int depthLeft) {
    const auto holds = [&](const Value& inner) { return canHold(inner, depthLeft - 1); };
    if (const auto* array = value.as<Array>()) return depthLeft > 0 && std::ranges::all_of(*array, holds);
    if (const auto* dictionary = value.as<Dictionary>())
        return depthLeft > 0 && std::ranges::all_of(*dictionary, holds, &Entry::value);
    // to<double>() answers an optional, so the number 0 passes as well; a null value matches
    // nothing and is refused.
    return value.to<double>() || value.as<std::string>() || value.as<Bytes>() || value.as<Date>();
}

}  // namespace

Error malformed(std::string_view why) {
    return posixError(posix::badMessage, "not a property list: " + std::string(why));
}

Error tooManyValues() { return malformed("it holds too many values"); }

bool canHold(const Value& value) { return canHold(value, valueDepthMax); }

Result<Bytes> write(const Value& value, Format format) {
    if (!canHold(value)) return posixError(posix::invalidArgument, "a property list cannot hold this value");
    if (format == Format::xml) return writeXml(value);
    return writeBinary(value);
}

Result<Value> read(ByteView data, std::size_t valuesMax) {
    // Whatever lacks the signature, empty data too, is taken for XML and left to that reader to
    // refuse.
    return asText(data).starts_with(binarySignature) ? readBinary(data, valuesMax) : readXml(asText(data), valuesMax);
}

Result<Dictionary> readDictionary(ByteView data, std::size_t valuesMax) {
    Value root = TRY(read(data, valuesMax));
    if (auto* dictionary = root.as<Dictionary>()) return std::move(*dictionary);
    return malformed("its root is no dictionary");
}

}  // namespace plist
