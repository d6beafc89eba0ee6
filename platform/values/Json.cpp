/*
 * Turns values into JSON text and back. Writing walks the value recursively and appends to one
 * string. Reading is a recursive descent over a view of the text: the functions of Reader share
 * the position at_, take what they recognise and leave the rest to their caller, and the first
 * problem ends the reading with the byte where it stood. The encoding is checked before anything
 * else, so that texts can then be copied byte by byte.
 */
#include "platform/values/Json.h"

#include <cmath>

#include "platform/values/Text.h"

namespace json {
namespace {

// The characters that have a short escape, and the letter of each.
constexpr std::string_view escapedCharacters = "\"\\\b\f\n\r\t", escapeLetters = "\"\\bfnrt";

// Where char is signed, the bytes of "é" are negative and would pass for controls without the
// cast.
bool isControl(char character) { return static_cast<unsigned char>(character) < ' '; }

void writeText(std::string_view text, std::string& out) {
    // Repairs once and starts again; the second call gets valid UTF-8 and goes on.
    if (!isUtf8(text)) return writeText(toUtf8(toCodePoints(text)), out);
    out += '"';
    for (const char character : text) {
        if (const auto index = escapedCharacters.find(character); index != std::string_view::npos) {
            out += {'\\', escapeLetters[index]};
        } else if (isControl(character)) {
            out += "\\u00" + toHex(asBytes({&character, 1}));
        } else {
            out += character;
        }
    }
    out += '"';
}

// The shortest text that reads back as the same double, and as a double.
std::string realText(double number) {
    if (!std::isfinite(number)) return "null";
    char digits[32];
    const std::string text(digits, std::to_chars(std::begin(digits), std::end(digits), number).ptr);
    // to_chars spells 2.0 as "2", which would read back as an integer, so it gets ".0"; "1e+300"
    // already shows what it is.
    return text.find_first_of(".e") == std::string::npos ? text + ".0" : text;
}

void writeValue(const Value& value, std::string& out) {
    if (const auto* flag = value.as<bool>()) {
        out += *flag ? "true" : "false";
    } else if (const auto* number = value.as<std::int64_t>()) {
        out += std::to_string(*number);
    } else if (const auto* unsignedNumber = value.as<std::uint64_t>()) {
        out += std::to_string(*unsignedNumber);
    } else if (const auto* real = value.as<double>()) {
        out += realText(*real);
    } else if (const auto* text = value.as<std::string>()) {
        writeText(*text, out);
    } else if (const auto* bytes = value.as<Bytes>()) {
        writeText(toBase64(*bytes), out);
    } else if (const auto* date = value.as<Date>()) {
        writeText(date->text(), out);
    } else if (const auto* uuid = value.as<Uuid>()) {
        writeText(uuid->text(), out);
    } else if (const auto* array = value.as<Array>()) {
        out += '[';
        for (const Value& element : *array) {
            // Compares addresses, not values, so that only the first element goes without a comma.
            if (&element != array->data()) out += ',';
            writeValue(element, out);
        }
        out += ']';
    } else if (const auto* dictionary = value.as<Dictionary>()) {
        out += '{';
        for (const Entry& entry : *dictionary) {
            if (&entry != dictionary->begin()) out += ',';
            writeText(entry.key, out);
            out += ':';
            writeValue(entry.value, out);
        }
        out += '}';
    } else {
        out += "null";
    }
}

class Reader {
public:
    Reader(std::string_view text, std::size_t valuesMax) : text_(text), valuesLeft_(valuesMax) {}

    Result<Value> document() {
        if (!isUtf8(text_)) return posixError(posix::badMessage, "JSON: not UTF-8");
        Value root = TRY(value(0));
        skipBlanks();
        if (at_ != text_.size()) return malformed("text after the value");
        return root;
    }

private:
    Result<Value> value(int depth) {
        // Counts arrays, objects and what they hold, but not keys: "[1,[2]]" needs 4. At 0 the
        // counter wraps round, which no longer matters, as the error ends the reading.
        if (valuesLeft_-- == 0) return malformed("too many values");
        skipBlanks();
        if (take("null")) return Value();
        if (take("true")) return true;
        if (take("false")) return false;
        if (take("\"")) return TRY(restOfText());
        const bool isArray = take("[");
        if (!isArray && !take("{")) return number();
        // depth is the number of arrays and objects around this one. The check stands before the
        // recursion, so the stack used has a bound however many brackets come.
        if (depth == valueDepthMax) return malformed("nested too deeply");
        return isArray ? restOfArray(depth + 1) : restOfObject(depth + 1);
    }

    Result<Value> restOfArray(int depth) {
        Array array;
        if (takeToken("]")) return array;
        do {
            array.push_back(TRY(value(depth)));
        } while (takeToken(","));
        if (!takeToken("]")) return malformed("expected , or ]");
        return array;
    }

    Result<Value> restOfObject(int depth) {
        if (takeToken("}")) return Dictionary();
        std::vector<Entry> entries;
        do {
            if (!takeToken("\"")) return malformed("expected a key");
            const std::string key = TRY(restOfText());
            if (!takeToken(":")) return malformed("expected :");
            entries.emplace_back(key, TRY(value(depth)));
        } while (takeToken(","));
        if (!takeToken("}")) return malformed("expected , or }");
        // Equal keys are still both in the list; the constructor of Dictionary settles which one
        // stays.
        return Dictionary(std::move(entries));
    }

    // The caller has taken the opening quote; this takes the closing one as well.
    Result<std::string> restOfText() {
        std::string text;
        while (!take("\"")) {
            if (at_ == text_.size() || isControl(text_[at_])) return malformed("unterminated text");
            if (take("\\")) {
                text += TRY(restOfEscape());
            } else {
                text += text_[at_++];
            }
        }
        return text;
    }

    Result<std::string> restOfEscape() {
        // Not in the tables, as JSON allows an escaped slash but writeText leaves it plain.
        if (take("/")) return "/";
        for (std::size_t index = 0; index < escapeLetters.size(); ++index) {
            // The tables for writing, used the other way: "n" is at index 4, and so is the line
            // feed.
            if (take(escapeLetters.substr(index, 1))) return std::string(1, escapedCharacters[index]);
        }
        if (!take("u")) return malformed("unknown escape");

        constexpr char16_t surrogateMask = 0xFC00, highSurrogate = 0xD800, lowSurrogate = 0xDC00;
        std::u16string units(1, TRY(codeUnit()));
        if ((units.front() & surrogateMask) == highSurrogate && take("\\u")) units += TRY(codeUnit());
        const bool opens = (units.front() & surrogateMask) == highSurrogate;
        const bool closes = (units.back() & surrogateMask) == lowSurrogate;
        // With a single unit, front and back are the same. D83D DE00 opens and closes and makes
        // one character; DE00 alone only closes, and D83D 0041 only opens, so both are refused.
        if (opens != closes) return malformed("lone surrogate");
        return toUtf8(units);
    }

    Result<char16_t> codeUnit() {
        constexpr std::size_t digits = 4;
        const auto bytes = fromHex(text_.substr(at_, digits));
        // Near the end of the text fewer than four digits may be left, and then the size is not 2.
        if (!bytes || bytes->size() != sizeof(char16_t)) return malformed("expected four hexadecimal digits");
        at_ += digits;
        return static_cast<char16_t>(readBigEndian(*bytes));
    }

    Result<Value> number() {
        const std::size_t start = at_;
        take("-");
        // A leading zero ends the whole part: of "01" only "0" is taken, and document then finds
        // text after the value.
        if (!take("0") && !takeDigits()) return malformed("expected a value");
        if (take(".") && !takeDigits()) return malformed("expected decimals");
        if (take("e") || take("E")) {
            if (!take("+")) take("-");
            if (!takeDigits()) return malformed("expected an exponent");
        }
        const std::string_view spelling = text_.substr(start, at_ - start);
        // The order decides the type: 18446744073709551615 is too large for signed and comes back
        // unsigned, one more comes back as a double, and so does "1E2". "1e999" fits none of them.
        if (const auto whole = parseNumber<std::int64_t>(spelling)) return *whole;
        if (const auto whole = parseNumber<std::uint64_t>(spelling)) return *whole;
        if (const auto real = parseNumber<double>(spelling)) return *real;
        return malformed("number out of range");
    }

    bool take(std::string_view expected) {
        if (!text_.substr(at_).starts_with(expected)) return false;
        at_ += expected.size();
        return true;
    }
    bool takeToken(std::string_view expected) {
        skipBlanks();
        return take(expected);
    }
    bool takeAllOf(std::string_view characters) {
        const std::size_t start = at_;
        // If no other character follows, the search gives npos, which is cut down to the end.
        at_ = std::min(text_.find_first_not_of(characters, at_), text_.size());
        return at_ > start;
    }
    bool takeDigits() { return takeAllOf("0123456789"); }
    void skipBlanks() { takeAllOf(" \t\r\n"); }

    Error malformed(const std::string& why) const {
        return posixError(posix::badMessage, "JSON: " + why + " at byte " + std::to_string(at_));
    }

    // Only a view: the caller's text must outlive the Reader.
    const std::string_view text_;
    std::size_t at_ = 0, valuesLeft_;
};

}  // namespace

std::string write(const Value& value) {
    std::string out;
    writeValue(value, out);
    return out;
}

Result<Value> read(std::string_view text, std::size_t valuesMax) { return Reader(text, valuesMax).document(); }

Result<Dictionary> readDictionary(std::string_view text, std::size_t valuesMax) {
    Value root = TRY(read(text, valuesMax));
    if (auto* dictionary = root.as<Dictionary>()) return std::move(*dictionary);
    return posixError(posix::badMessage, "JSON: not an object");
}

}  // namespace json
