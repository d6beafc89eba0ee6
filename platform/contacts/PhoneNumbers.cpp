#include "platform/contacts/PhoneNumbers.h"

#include <algorithm>

#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

// How numbers are dialled in a country. All calling codes of one and two digits are here.
struct DiallingPlan {
    std::string_view country, callingCode;
    std::string_view trunkPrefix = "0";
    std::string_view internationalPrefix = "00";
    std::size_t nationalLength = 0;  // 0: it varies
};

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
    {"PE", "51"},
    {"MX", "52", "", "00", 10},
    {"CU", "53", "0", "119"},
    {"AR", "54"},
    {"BR", "55"},
    {"CL", "56", ""},
    {"CO", "57", ""},
    {"VE", "58"},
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
    {"PK", "92"},
    {"AF", "93"},
    {"LK", "94"},
    {"MM", "95"},
    {"IR", "98"},
    {"NG", "234", "0", "009"},
    {"PT", "351", ""},
    {"IE", "353"},
    {"FI", "358"},
    {"LT", "370", "8", "00", 8},
    {"BY", "375", "8", "810", 9},
    {"UA", "380"},
    {"CZ", "420", ""},
    {"MH", "692", "1", "011", 7},
    {"HK", "852", "", "001"},
    {"TW", "886", "0", "002"},
    {"SA", "966"},
    {"AE", "971"},
    {"IL", "972"},
    {"TM", "993", "8", "810", 8},
    {"UZ", "998", "8", "00", 9},
};
constexpr DiallingPlan unknownPlan{.internationalPrefix = "+"};  // no digits stand for it

// Where a number may begin with a 0 of its own. Elsewhere one behind the country's code is a trunk prefix that isn't
// dialled from abroad.
constexpr std::string_view callingCodesBeforeZero[] = {"39",  "225", "226", "229", "241",
                                                       "242", "247", "250", "378", "992"};

constexpr std::size_t internationalLengthMin = 7, internationalLengthMax = 15;

// Blanks, punctuation, and the dashes and direction marks that come along when a number is pasted.
constexpr std::u32string_view separators = U" -./()\u00A0\u200E\u200F\u2010\u2011\u2012\u2013\u202A\u202C\u202D\u202F";

const DiallingPlan& planOf(std::string_view country) {
    const auto plan = std::ranges::find(diallingPlans, upperAscii(country), &DiallingPlan::country);
    return plan == std::end(diallingPlans) ? unknownPlan : *plan;
}

// The digits, with the "+" if there is one; nothing when there is anything else in the text. So a number with an
// extension is nobody's, and never that of whoever has the main one; nor is one with a second ending, as in "555
// 0111/2" and "555 0111 (2)", that of whoever has all its digits.
std::optional<std::string> dialledPart(std::string_view number) {
    const auto isDigit = [](char letter) { return letter >= '0' && letter <= '9'; };
    const std::string_view ending = number.substr(std::min(number.find_last_of("/("), number.size()));
    if (!ending.empty() && std::ranges::count_if(ending, isDigit) < 4) return {};
    std::string dialled;
    const std::u32string text = toCodePoints(number);
    for (std::u32string_view rest = text; !rest.empty(); rest.remove_prefix(1)) {
        const char32_t next = rest.front();
        const bool isInternational = dialled.starts_with('+') || dialled.starts_with("00");
        if (isInternational && rest.starts_with(U"(0)")) {
            // With it and without it are two numbers there.
            if (std::ranges::any_of(callingCodesBeforeZero, [&](auto code) { return dialled.ends_with(code); }))
                return {};
            rest.remove_prefix(2);
        } else if ((next >= U'0' && next <= U'9') || (next == U'+' && dialled.empty())) {
            dialled += static_cast<char>(next);
        } else if (separators.find(next) == separators.npos) {
            return {};
        }
    }
    return dialled;
}

DiallingPlan planOfInternational(std::string_view digits) {
    const auto plan = std::ranges::find_if(
        diallingPlans, [&](const DiallingPlan& each) { return digits.starts_with(each.callingCode); });
    return plan == std::end(diallingPlans) ? DiallingPlan{.callingCode = digits.substr(0, 3), .trunkPrefix = ""}
                                           : *plan;
}

// One with its country's code counts digit by digit, and is none if it has a trunk prefix or is too long: a guess at
// the number that is meant may find somebody else's.
std::optional<std::string> internationalDigits(std::string_view dialled, const DiallingPlan& plan) {
    for (const std::string_view prefix : {std::string_view("+"), plan.internationalPrefix}) {
        if (!dialled.starts_with(prefix)) continue;
        dialled.remove_prefix(prefix.size());
        const DiallingPlan there = planOfInternational(dialled);
        const std::string_view national = dialled.substr(there.callingCode.size());
        const bool hasTrunkPrefix =
            national.starts_with('0') && !std::ranges::count(callingCodesBeforeZero, there.callingCode);
        const bool isTooLong = there.nationalLength != 0 && national.size() > there.nationalLength;
        return hasTrunkPrefix || isTooLong ? std::nullopt : std::optional(std::string(dialled));
    }
    if (plan.callingCode.empty()) return {};
    if (dialled.starts_with(plan.trunkPrefix) && dialled.size() != plan.nationalLength)
        dialled.remove_prefix(plan.trunkPrefix.size());
    if (plan.nationalLength != 0 && (dialled.size() != plan.nationalLength || dialled.front() < '2')) return {};
    return std::string(plan.callingCode).append(dialled);
}

}  // namespace

std::optional<std::string> SDCanonicalizePhoneNumber(std::string_view number, std::string_view country) {
    const auto dialled = dialledPart(number);
    const auto digits = dialled ? internationalDigits(*dialled, planOf(country)) : std::nullopt;
    if (!digits || digits->size() < internationalLengthMin || digits->size() > internationalLengthMax ||
        digits->starts_with('0'))
        return {};
    return digits;
}

std::optional<std::string> SDCanonicalizePhoneNumber(std::string_view number) {
    return SDCanonicalizePhoneNumber(number, activeCountryCode());
}

std::string activeCountryCode() { return Facts().get(facts::country); }

bool SFStringContainsOnlyPhoneNumberCharacters(std::string_view text) {
    return std::ranges::all_of(toCodePoints(text), [](char32_t each) {
        return (each >= U'0' && each <= U'9') || each == U'+' || separators.find(each) != separators.npos;
    });
}

std::string SFLocalizePhoneNumber(std::string_view number, std::string_view country) {
    const auto digits = SDCanonicalizePhoneNumber(number, country);
    if (!digits) return std::string(number);
    const DiallingPlan plan = planOfInternational(*digits);
    std::string national = digits->substr(plan.callingCode.size());
    const bool isNorthAmerican = plan.callingCode == "1" && national.size() == plan.nationalLength;
    if (isNorthAmerican)
        national = "(" + national.substr(0, 3) + ") " + national.substr(3, 3) + "-" + national.substr(6);
    if (plan.callingCode != planOf(country).callingCode) return "+" + std::string(plan.callingCode) + " " + national;
    return isNorthAmerican ? national : std::string(plan.trunkPrefix) + national;
}
