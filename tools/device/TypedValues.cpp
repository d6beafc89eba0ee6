/*
 * Turns typed text into a Value and back. parseValue reads a text as one named type, and
 * guessValue tries a few of those types in turn. typeOf and showValue go the other way and test
 * which kind the Value holds. The order of the tests matters, since some texts and some values fit
 * more than one type.
 */
#include "tools/device/TypedValues.h"

#include <cmath>

#include "platform/values/Json.h"
#include "platform/values/Text.h"

namespace {

std::optional<bool> parseFlag(std::string_view text) {
    const std::string word = lowerAscii(text);
    if (word == "yes" || word == "true" || word == "on" || word == "1") return true;
    if (word == "no" || word == "false" || word == "off" || word == "0") return false;
    return {};
}

std::optional<double> parseReal(std::string_view text) {
    const auto number = parseNumber<double>(text);
    // Infinity and NaN are refused, so guessValue leaves such a word as text.
    return number && std::isfinite(*number) ? number : std::nullopt;
}

}  // namespace

Result<Value> parseValue(std::string_view type, std::string_view text) {
    // Wraps what a parser found, or turns its empty result into an error that quotes the text.
    const auto checked = [&](auto value) -> Result<Value> {
        if (value) return Value(*std::move(value));
        const std::string kind = type == "bool"   ? "neither yes nor no"
                                 : type == "int"  ? "no whole number"
                                 : type == "real" ? "no number"
                                                  : "not of the type " + std::string(type);
        return posixError(posix::invalidArgument, '"' + std::string(text) + "\" is " + kind);
    };
    if (type == "bool") return checked(parseFlag(text));
    if (type == "int") return checked(parseNumber<std::int64_t>(text));
    if (type == "real") return checked(parseReal(text));
    if (type == "text") return checked(isUtf8(text) ? std::optional(text) : std::nullopt);
    if (type == "hex") return checked(fromHex(text));
    if (type == "date") return checked(Date::parse(text));
    if (type == "json") return checked(json::read(text));
    return posixError(posix::invalidArgument, "there is no type " + std::string(type));
}

Value guessValue(std::string_view text) {
    // int comes before bool, so "1" becomes the whole number 1 and not true. "2.5" fails as int
    // and becomes a real; "on" fails as both and becomes true.
    for (const char* type : {"int", "real", "bool"})
        if (auto value = parseValue(type, text)) return *std::move(value);
    return text;
}

std::string_view typeOf(const Value& value) {
    if (value.as<bool>()) return "bool";
    // as() asks for the stored kind, while to() also converts. A stored double would pass the
    // second test too, so it has to be caught first.
    if (value.as<double>()) return "real";
    if (value.to<double>()) return "int";
    if (value.as<std::string>()) return "text";
    if (value.as<Bytes>()) return "hex";
    return value.as<Date>() ? "date" : "json";
}

std::string showValue(const Value& value) {
    if (const auto* flag = value.as<bool>()) return *flag ? "yes" : "no";
    if (const auto* text = value.as<std::string>()) return *text;
    if (const auto* bytes = value.as<Bytes>()) return toHex(*bytes);
    if (const auto* date = value.as<Date>()) return date->text();
    return json::write(value);
}
