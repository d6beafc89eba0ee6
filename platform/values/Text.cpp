/*
 * Converts between UTF-8, UTF-16 and code points, and does the small text work of changing case,
 * trimming, splitting and making foreign text fit to show. All UTF-8 is read through
 * takeCodePoint(): isUtf8() stops at its first failure, while toCodePoints() puts U+FFFD there and
 * goes on. Text for display is cleaned and cut as code points, so that no character is split.
 */
#include "platform/values/Text.h"

#include <algorithm>

namespace {

constexpr char32_t replacement = 0xFFFD;

bool isSurrogate(char32_t point) { return point >= 0xD800 && point <= 0xDFFF; }

// Takes one character off the text, or one byte where there is no valid character.
std::optional<char32_t> takeCodePoint(std::string_view& text) {
    // The text must not be empty here; both callers test that in their loops.
    const auto first = static_cast<unsigned char>(text[0]);
    text.remove_prefix(1);
    if (first < 0x80) return first;
    const std::size_t following = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    // A byte below 0xC0 can only continue a character, and one above 0xF4 would lead past
    // U+10FFFF. Only the first byte is gone when this or a later test fails, so reading resumes at
    // the very next byte.
    if (first < 0xC0 || first > 0xF4 || text.size() < following) return {};
    // Keeps the 5, 4 or 3 low bits that a lead byte carries when 1, 2 or 3 bytes follow it.
    char32_t point = first & (0x3F >> following);
    for (char byte : text.substr(0, following)) {
        if ((byte & 0xC0) != 0x80) return {};
        point = point << 6 | (byte & 0x3F);
    }
    // The least point that needs each length. C0 AF spells 0x2F in two bytes where one would do,
    // and is refused as smaller than 0x80.
    constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
    if (point < smallest[following] || point > 0x10FFFF || isSurrogate(point)) return {};
    text.remove_prefix(following);
    return point;
}

char lowered(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter; }
char raised(char letter) { return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter; }

}  // namespace

bool isUtf8(std::string_view text) {
    while (!text.empty())
        if (!takeCodePoint(text)) return false;
    return true;
}

std::u32string toCodePoints(std::string_view text) {
    std::u32string points;
    while (!text.empty()) points += takeCodePoint(text).value_or(replacement);
    return points;
}

std::string toUtf8(std::u32string_view codePoints) {
    std::string text;
    for (char32_t point : codePoints) {
        if (isSurrogate(point) || point > 0x10FFFF) point = replacement;
        // The number of bytes after the lead byte: U+00E9 passes one of the tests and becomes C3
        // A9.
        int following = (point >= 0x80) + (point >= 0x800) + (point >= 0x10000);
        constexpr char32_t lead[] = {0, 0xC0, 0xE0, 0xF0};
        text += static_cast<char>(lead[following] | point >> 6 * following);
        while (following--) text += static_cast<char>(0x80 | (point >> 6 * following & 0x3F));
    }
    return text;
}

std::u16string toUtf16(std::string_view text) {
    std::u16string units;
    for (char32_t point : toCodePoints(text)) {
        if (point >= 0x10000) {
            // U+1F600 less 0x10000 is 0xF600, whose upper bits 0x3D give D83D; its low ten bits
            // 0x200 give DE00. Those low bits are the same before and after the subtraction.
            units += static_cast<char16_t>(0xD800 + ((point - 0x10000) >> 10));
            point = 0xDC00 + (point & 0x3FF);
        }
        units += static_cast<char16_t>(point);
    }
    return units;
}

std::string toUtf8(std::u16string_view units) {
    std::u32string points;
    for (char16_t unit : units) {
        // Only a high surrogate directly before a low one is joined. Lone ones stay in the list,
        // for the last step to replace with U+FFFD.
        if (!points.empty() && points.back() >> 10 == 0xD800 >> 10 && unit >> 10 == 0xDC00 >> 10)
            points.back() = 0x10000 + ((points.back() & 0x3FF) << 10 | (unit & 0x3FF));
        else
            points += unit;
    }
    return toUtf8(points);
}

std::string lowerAscii(std::string_view text) {
    std::string changed(text);
    std::ranges::transform(text, changed.begin(), lowered);
    return changed;
}

std::string upperAscii(std::string_view text) {
    std::string changed(text);
    std::ranges::transform(text, changed.begin(), raised);
    return changed;
}

bool equalIgnoringCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lowered, lowered);
}

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n";
    const std::size_t first = text.find_first_not_of(blanks);
    // A text of nothing but blanks must end here: substr() throws when it starts past the end.
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> pieces;
    // "a,,b" gives "a", "" and "b". What is left after the last separator is added below, so even
    // an empty text gives one piece.
    for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
        pieces.emplace_back(text.substr(0, end));
    pieces.emplace_back(text);
    return pieces;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator) {
    std::string text;
    for (const std::string& piece : pieces) {
        // Compares addresses and not contents, so that a piece equal to the first still gets its
        // separator.
        if (&piece != pieces.data()) text += separator;
        text += piece;
    }
    return text;
}

std::string quotedForShell(const std::string& name) {
    return name.find_first_of(" '&()*;") == name.npos ? name : "\"" + name + "\"";
}

std::string withoutControlCharacters(std::string_view text) {
    // Plain printable ASCII needs no decoding. Anything else takes the longer way, which also
    // turns broken UTF-8 into U+FFFD.
    if (std::ranges::all_of(text, [](char letter) { return letter >= ' ' && letter <= '~'; })) return std::string(text);
    std::u32string points = toCodePoints(text);
    for (char32_t& point : points) {
        // These invisible characters change the direction of writing and could reorder the words
        // shown around them.
        const bool turnsDirection = (point >= 0x202A && point <= 0x202E) || (point >= 0x2066 && point <= 0x2069);
        if (point < 0x20 || (point >= 0x7F && point < 0xA0) || turnsDirection) point = ' ';
    }
    return toUtf8(points);
}

std::string shownTitle(std::string_view text) {
    constexpr std::size_t lettersMax = 40, letterSizeMax = 4;
    // Cuts the bytes first, so that a huge text is not decoded whole. 41 letters of at most 4
    // bytes fit into 164 bytes, and the 41st tells that "..." is due; a character broken by this
    // cut comes later still and is dropped with the rest.
    std::u32string letters = toCodePoints(text.substr(0, (lettersMax + 1) * letterSizeMax));
    if (letters.size() > lettersMax) letters.replace(lettersMax, letters.npos, U"...");
    return withoutControlCharacters(toUtf8(letters));
}
