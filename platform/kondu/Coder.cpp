/*
 * Defines the coders that are no templates, together with the class check that they share with the
 * generic one in Coder.h.
 */
#include "platform/kondu/Coder.h"

namespace kondu {

bool holdsOnlyAllowed(const Value& value, const ClassList* allowed) {
    if (!allowed || holdsOnlyClasses(value, *allowed)) return true;
    // Extends a copy, since the list belongs to the caller. It is made only after the plain check
    // fails, so a value that passes at once costs no copy.
    ClassList withErrors = *allowed;
    withErrors.push_back(Error::className);
    return holdsOnlyClasses(value, withErrors);
}

Value Coder<Value>::encode(Value value) { return value; }

std::optional<Value> Coder<Value>::decode(Value& value, const ClassList* allowed) {
    // Tested before the move, so a refused value stays whole.
    if (!holdsOnlyAllowed(value, allowed)) return std::nullopt;
    return std::move(value);
}

Value Coder<Error>::encode(const Error& error) { return error ? archive(error) : Value(); }

std::optional<Error> Coder<Error>::decode(Value& value, const ClassList*) {
    return value.isNull() ? Error{} : unarchive<Error>(value);
}

Value Coder<Duration>::encode(Duration duration) { return duration.count(); }

std::optional<Duration> Coder<Duration>::decode(Value& value, const ClassList*) {
    const auto count = value.to<Duration::rep>();
    if (!count) return std::nullopt;
    return Duration(*count);
}

}  // namespace kondu
