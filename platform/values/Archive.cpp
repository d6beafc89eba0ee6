/*
 * Stores a value as the signature varc1 followed by its binary encoding, and reads it back.
 * Reading checks the signature, decodes the rest and then walks the whole tree, so the caller
 * never receives a value that names a class outside its list.
 */
#include "platform/values/Archive.h"

#include <algorithm>

#include "platform/values/Binary.h"

namespace {

constexpr std::string_view signature = "varc1";

bool allHoldOnly(const Dictionary& dictionary, const ClassNames& allowed) {
    return std::ranges::all_of(dictionary, [&](const Entry& entry) { return holdsOnlyClasses(entry.value, allowed); });
}

}  // namespace

bool holdsOnlyClasses(const Value& value, const ClassNames& allowed) {
    if (const auto* array = value.as<Array>())
        return std::ranges::all_of(*array, [&](const Value& element) { return holdsOnlyClasses(element, allowed); });
    if (const auto* dictionary = value.as<Dictionary>()) return allHoldOnly(*dictionary, allowed);
    // The fields of an allowed object can hold further archived objects, so they are checked as
    // well.
    if (const auto* archived = value.as<Archived>())
        return std::ranges::count(allowed, archived->className) && allHoldOnly(archived->fields, allowed);
    return true;
}

Bytes archivedData(const Value& root) {
    Bytes data = toBytes(signature);
    binary::encode(root, data);
    return data;
}

Result<Value> unarchivedValue(ByteView data, const ClassNames& allowed) {
    // The signature is tested first, so subspan can't start beyond the end of shorter data.
    auto root = asText(data).starts_with(signature) ? binary::decode(data.subspan(signature.size())) : std::nullopt;
    if (!root) return posixError(posix::badMessage, "not an archive");
    if (!holdsOnlyClasses(*root, allowed))
        return posixError(posix::notPermitted, "the archive names a class that is not allowed");
    return std::move(*root);
}
