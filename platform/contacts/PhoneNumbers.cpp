/*
 * Turns phone numbers as people type them into international digits, and those digits back into
 * the form a reader expects. Canonicalizing first reduces the text to what would be dialled, then
 * replaces the international or trunk prefix by a calling code, and last checks the length.
 * Localizing starts from the canonical digits, so it accepts the same texts. Both lean on one
 * constant table of dialling plans, searched by country on the way in and by leading digits for a
 * finished number.
 */
#include "platform/contacts/PhoneNumbers.h"

#include <algorithm>

#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

// How numbers are dialled in a country.
struct DiallingPlan {
    std::string_view country, callingCode;
    // Dialled before a number inside the country and dropped when the calling code is put in
    // front. An empty one means that a leading 0 belongs to the number and stays.
    std::string_view trunkPrefix = "0";
    std::string_view internationalPrefix = "00";
    std::size_t nationalLength = 0;  // 0: it varies
};

// The search by digits takes the first row that fits. No calling code here may therefore begin
// with a different one; rows that share a code, as US and CA do, must agree in the rest.
constexpr DiallingPlan diallingPlans[] = {
    {"US", "1", "1", "011", 10},
    {"CA", "1", "1", "011", 10},
    {"RU", "7", "8", "810", 10},
    {"EG", "20"},
    {"ZA", "27"},
    {"GR", "30", ""},
    {"NL", "31"},
    {"BE", "32"},
    {"FR", "33"},
    {"ES", "34", ""},
    {"HU", "36", "06"},
    {"IT", "39", ""},
    {"RO", "40"},
    {"CH", "41"},
    {"AT", "43"},
    {"GB", "44"},
    {"DK", "45", ""},
    {"SE", "46"},
    {"NO", "47", ""},
    {"PL", "48", ""},
    {"DE", "49"},
    {"MX", "52", ""},
    {"AR", "54"},
    {"BR", "55"},
    {"MY", "60"},
    {"AU", "61", "0", "0011"},
    {"ID", "62"},
    {"PH", "63"},
    {"NZ", "64"},
    {"SG", "65", "", "001"},
    {"TH", "66", "0", "001"},
    {"JP", "81", "0", "010"},
    {"KR", "82", "0", "001"},
    {"VN", "84"},
    {"CN", "86"},
    {"TR", "90"},
    {"IN", "91"},
    {"NG", "234", "0", "009"},
    {"PT", "351", ""},
    {"IE", "353"},
    {"FI", "358"},
    {"UA", "380"},
    {"CZ", "420", ""},
    {"HK", "852", "", "001"},
    {"TW", "886", "0", "002"},
    {"SA", "966"},
    {"AE", "971"},
    {"IL", "972"},
};
// Its empty calling code marks a country as unknown. Its "00" still lets an international number
// through: "0049 30 123456" from "ZZ" gives 4930123456.
constexpr DiallingPlan unknownPlan{};

constexpr std::size_t internationalLengthMin = 7, internationalLengthMax = 15;

// Blanks, punctuation, and the dashes and direction marks that come along when a number is pasted.
constexpr std::u32string_view separators = U" -./()\u00A0\u200E\u200F\u2010\u2011\u2012\u2013\u202A\u202C\u202D\u202F";
constexpr std::u32string_view extensionMarks = U",;#x";

const DiallingPlan& planOf(std::string_view country) {
    const auto plan = std::ranges::find(diallingPlans, upperAscii(country), &DiallingPlan::country);
    return plan == std::end(diallingPlans) ? unknownPlan : *plan;
}

// Of an international number; its country may be unknown here.
const DiallingPlan& planOfNumber(std::string_view digits) {
    const auto plan = std::ranges::find_if(
        diallingPlans, [&](const DiallingPlan& each) { return digits.starts_with(each.callingCode); });
    return plan == std::end(diallingPlans) ? unknownPlan : *plan;
}

// The digits, with the "+" if there is one, up to an extension; nothing when there is anything else in the text.
std::optional<std::string> dialledPart(std::string_view number) {
    // Works on code points because several separators are not ASCII, and in lower case so that "X"
    // and "Ext" also begin an extension.
    const std::u32string text = toCodePoints(lowerAscii(number));
    std::string dialled;
    for (std::u32string_view rest = text; !rest.empty(); rest.remove_prefix(1)) {
        const char32_t next = rest.front();
        if (extensionMarks.find(next) != rest.npos || rest.starts_with(U"ext")) break;
        const bool isInternational = dialled.starts_with('+') || dialled.starts_with("00");
        // Two characters go here and the third in the loop's own step, so "+49 (0)30" becomes
        // "+4930". Without a "+" or "00" before it, the 0 is kept as a digit.
        if (isInternational && rest.starts_with(U"(0)"))  // a trunk prefix that is not dialled from abroad
            rest.remove_prefix(2);
        else if ((next >= U'0' && next <= U'9') || (next == U'+' && dialled.empty()))
            dialled += static_cast<char>(next);
        else if (separators.find(next) == rest.npos)
            return {};
    }
    return dialled;
}

std::optional<std::string> internationalDigits(std::string_view dialled, const DiallingPlan& plan) {
    // The international prefix must be tried before the trunk prefix: "0049 30 123456" dialled in
    // NL would otherwise lose a single 0 and get 31 in front.
    for (const std::string_view prefix : {std::string_view("+"), plan.internationalPrefix}) {
        if (!dialled.starts_with(prefix)) continue;
        std::string digits(dialled.substr(prefix.size()));
        // Many write the 0 that is dialled only at home.
        const DiallingPlan& its = planOfNumber(digits);
        // In "49030123456" the digit after the code 49 is 0 and is erased. Italy's plan has no
        // trunk prefix, so the 0 in "390669821234" stays. When nothing follows the code, the index
        // reads the string's terminating null character.
        if (const std::size_t code = its.callingCode.size(); code > 0 && its.trunkPrefix == "0" && digits[code] == '0')
            digits.erase(code, 1);
        return digits;
    }
    if (plan.callingCode.empty()) return {};
    // A number of exactly the national length has no trunk prefix, even if it begins like one: the
    // Russian "8125550123" has ten digits and keeps its 8, while an eleventh digit in front would
    // be dropped. Where the length varies, a leading trunk prefix always goes.
    if (dialled.starts_with(plan.trunkPrefix) && dialled.size() != plan.nationalLength)
        dialled.remove_prefix(plan.trunkPrefix.size());
    if (plan.nationalLength != 0 && dialled.size() != plan.nationalLength) return {};
    return std::string(plan.callingCode).append(dialled);
}

}  // namespace

std::optional<std::string> SDCanonicalizePhoneNumber(std::string_view number, std::string_view country) {
    const auto dialled = dialledPart(number);
    const auto digits = dialled ? internationalDigits(*dialled, planOf(country)) : std::nullopt;
    // The limits count the calling code too: "112" in Germany becomes 49112, five digits, and is
    // refused. A leading 0 cannot begin a calling code.
    if (!digits || digits->size() < internationalLengthMin || digits->size() > internationalLengthMax ||
        digits->starts_with('0'))
        return {};
    return digits;
}

std::optional<std::string> SDCanonicalizePhoneNumber(std::string_view number) {
    return SDCanonicalizePhoneNumber(number, activeCountryCode());
}

std::string activeCountryCode() { return Facts().get(facts::country); }

// Looks at characters alone, wherever they stand, so an empty text passes and a text with an
// extension mark does not.
bool SFStringContainsOnlyPhoneNumberCharacters(std::string_view text) {
    return std::ranges::all_of(toCodePoints(text), [](char32_t each) {
        return (each >= U'0' && each <= U'9') || each == U'+' || separators.find(each) != separators.npos;
    });
}

std::string SFLocalizePhoneNumber(std::string_view number, std::string_view country) {
    const auto digits = SDCanonicalizePhoneNumber(number, country);
    if (!digits) return std::string(number);
    const DiallingPlan& plan = planOfNumber(*digits);
    // Without a plan nobody can tell where the calling code ends, so the digits stay in one piece.
    if (plan.callingCode.empty()) return "+" + *digits;

    std::string national = digits->substr(plan.callingCode.size());
    const bool isNorthAmerican = plan.callingCode == "1" && national.size() == plan.nationalLength;
    if (isNorthAmerican)
        national = "(" + national.substr(0, 3) + ") " + national.substr(3, 3) + "-" + national.substr(6);
    // Compares calling codes, not countries, so a reader in CA sees a US number in the national
    // form.
    if (plan.callingCode != planOf(country).callingCode) return "+" + std::string(plan.callingCode) + " " + national;
    return isNorthAmerican ? national : std::string(plan.trunkPrefix) + national;
}
