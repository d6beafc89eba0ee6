#include "platform/ether/TypedAddress.h"

#include "platform/contacts/PhoneNumbers.h"
#include "platform/ether/DeviceInfo.h"

namespace ether {

std::string addressFromTyped(std::string_view typed, std::string_view country) {
    const bool mayBeNumber = typed.find('@') == typed.npos;
    const auto digits = mayBeNumber ? SDCanonicalizePhoneNumber(typed, country) : std::nullopt;
    return digits ? "+" + *digits : plainAddress(typed);
}

Result<std::string> accountAddress(std::string_view typed, std::string_view country) {
    const std::string address = addressFromTyped(typed, country);
    const std::size_t at = address.find('@');
    const bool isAddress = at == address.npos ? SDCanonicalizePhoneNumber(typed, country).has_value()
                                              : at > 0 && at + 1 < address.size() && address.find(' ') == address.npos;
    if (isAddress) return address;
    const std::string quoted = "\"" + std::string(typed) + "\" is ";
    const bool isLocalNumber = typed.find('+') == typed.npos && SFStringContainsOnlyPhoneNumberCharacters(typed);
    if (isLocalNumber && !country.empty())
        return posixError(posix::invalidArgument,
                          quoted + "no number in " + std::string(country) + "; begin with + and its country's code");
    return posixError(posix::invalidArgument, quoted + "neither an e-mail address nor a phone number" +
                                                  (country.empty() ? " with its country's code" : ""));
}

}  // namespace ether
