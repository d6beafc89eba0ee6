#include "platform/ether/TypedAddress.h"

#include <algorithm>

#include "platform/contacts/PhoneNumbers.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/values/Text.h"

namespace ether {

namespace {

// With single dots between. At a word's ends a hyphen or an apostrophe would look like one beside the address.
bool areWords(std::string_view text, std::string_view letters) {
    return std::ranges::all_of(split(text, '.'), [&](const std::string& word) {
        return !word.empty() && word.find_first_not_of(letters) == word.npos && word.find_first_of("-'") != 0 &&
               word.find_last_of("-'") + 1 != word.size();
    });
}

}  // namespace

std::string addressFromTyped(std::string_view typed, std::string_view country) {
    const bool mayBeNumber = typed.find('@') == typed.npos;
    const auto digits = mayBeNumber ? SDCanonicalizePhoneNumber(typed, country) : std::nullopt;
    return digits ? "+" + *digits : plainAddress(typed);
}

Result<std::string> accountAddress(std::string_view typed) {
    constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz0123456789-_+'";
    constexpr std::size_t emailSizeMax = 254;
    const std::string address = plainAddress(typed);
    const std::size_t at = address.find('@');
    // Of a pasted address with two apostrophes a shell would make another one.
    const bool isEmail = at != address.npos && address.size() <= emailSizeMax &&
                         std::ranges::count(address, '\'') < 2 && areWords(address.substr(0, at), letters) &&
                         areWords(address.substr(at + 1), letters.substr(0, letters.find('_')));
    if (isEmail) return address;
    if (address.starts_with('+') && SDCanonicalizePhoneNumber(address, "")) return address;
    return posixError(posix::invalidArgument,
                      "\"" + address +
                          "\" is neither an e-mail address nor a phone number with its country's code, as it is "
                          "dialled from abroad");
}

bool isMeant(std::string_view typed, std::string_view name, std::string_view id) {
    return Uuid::parse(typed) ? equalIgnoringCase(id, typed) : name == typed;
}

}  // namespace ether
