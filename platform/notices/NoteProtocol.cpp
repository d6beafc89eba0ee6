#include "platform/notices/NoteProtocol.h"

#include <algorithm>

namespace note {

Dictionary makeMessage(std::string_view method) { return {{key::method, method}, {key::version, version}}; }

bool isPropertyListValue(const Value& value) {
    if (const auto* array = value.as<Array>()) return std::ranges::all_of(*array, isPropertyListValue);
    if (const auto* dictionary = value.as<Dictionary>())
        return std::ranges::all_of(*dictionary, isPropertyListValue, &Entry::value);
    return value.as<std::string>() || value.as<bool>() || value.as<std::int64_t>() || value.as<std::uint64_t>() ||
           value.as<double>() || value.as<Bytes>() || value.as<Date>();
}

}  // namespace note
