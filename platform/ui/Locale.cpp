/*
 * Puts numbers and lengths of time into words, orders names and edits text by way of ICU. A Locale
 * keeps nothing but its language and builds each ICU object anew from it, so no call depends on an
 * earlier one. Percentages and durations both end in formatWhole. The two functions outside the
 * class use ICU's root locale and so pay no heed to the user's language.
 */
#include "platform/ui/Locale.h"

#include <unicode/brkiter.h>
#include <unicode/coll.h>
#include <unicode/numberformatter.h>

#include <cmath>
#include <memory>

#include "platform/settings/DeviceFacts.h"

namespace ui {
namespace {

icu::UnicodeString toICU(std::string_view text) { return icu::UnicodeString::fromUTF8(text); }

std::string fromICU(const icu::UnicodeString& text) {
    std::string utf8;
    return text.toUTF8String(utf8);
}

// Rounds before it formats, so that the plural form fits the number that is shown. Halves go away
// from zero: 2.5 becomes 3.
std::string formatWhole(double number, const icu::MeasureUnit& unit, UNumberUnitWidth width,
                        const std::string& language) {
    UErrorCode status = U_ZERO_ERROR;
    return fromICU(icu::number::NumberFormatter::withLocale(language.c_str())
                       .unit(unit)
                       .unitWidth(width)
                       .formatInt(std::llround(number), status)
                       .toString(status));
}

}  // namespace

Locale Locale::current() { return Locale(Facts().get(facts::language)); }

std::string Locale::languageCode() const { return icu::Locale(language_.c_str()).getLanguage(); }

std::string Locale::englishName() const {
    icu::UnicodeString name;
    return fromICU(icu::Locale(language_.c_str()).getDisplayName(icu::Locale::getEnglish(), name));
}

bool Locale::isRightToLeft() const { return icu::Locale(language_.c_str()).isRightToLeft(); }

std::string Locale::percent(double fraction) const {
    return formatWhole(fraction * 100, icu::MeasureUnit::getPercent(), UNUM_UNIT_WIDTH_SHORT, language_);
}

std::string Locale::duration(Duration duration) const {
    const auto in = [&](Duration length, const icu::MeasureUnit& unit) {
        return formatWhole(toSeconds(duration) / toSeconds(length), unit, UNUM_UNIT_WIDTH_FULL_NAME, language_);
    };
    // Each limit lies half a smaller unit below the larger one, where rounding would otherwise
    // give 24 hours, 60 minutes or 60 seconds. So 59 min 29 s is 59 minutes, and 59 min 30 s is 1
    // hour.
    if (duration >= 23h + 30min) return in(24h, icu::MeasureUnit::getDay());
    if (duration >= 59min + 30s) return in(1h, icu::MeasureUnit::getHour());
    return duration >= 59500ms ? in(1min, icu::MeasureUnit::getMinute()) : in(1s, icu::MeasureUnit::getSecond());
}

bool Locale::sortsBefore(std::string_view a, std::string_view b) const {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(language_.c_str(), status));
    // Without a collator the order of bytes stands in, which still is a strict order.
    if (!collator) return a < b;
    // Puts "Page 9" before "Page 10".
    collator->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_ON, status);
    return collator->compareUTF8(a, b, status) == UCOL_LESS;
}

// Turkish rules would turn i into a dotted capital; the root locale gives I.
std::string upperCased(std::string_view text) { return fromICU(toICU(text).toUpper(icu::Locale::getRoot())); }

std::string withoutLastCharacter(std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::BreakIterator> characters(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    const icu::UnicodeString units = toICU(text);
    if (!characters || units.isEmpty()) return {};
    characters->setText(units);
    // The last boundary before the end is where the last character begins, so an e goes together
    // with the combining accent after it.
    return fromICU(units.tempSubString(0, characters->preceding(units.length())));
}

}  // namespace ui
