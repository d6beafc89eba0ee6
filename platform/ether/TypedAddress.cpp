#include "platform/ether/TypedAddress.h"

#include "platform/contacts/PhoneNumbers.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/values/Text.h"

namespace ether {

std::string addressFromTyped(std::string_view typed, std::string_view country) {
    const bool mayBeNumber = typed.find('@') == typed.npos;
    const auto digits = mayBeNumber ? SDCanonicalizePhoneNumber(typed, country) : std::nullopt;
    return digits ? "+" + *digits : plainAddress(typed);
}

Result<std::string> accountAddress(std::string_view typed) {
    const std::string address = plainAddress(typed);
    const std::size_t at = address.find('@');
    const bool isEmail = at != address.npos && at > 0 && at + 1 < address.size() && address.find(' ') == address.npos;
    const bool isNumber =
        address.starts_with('+') && parseNumber<std::uint64_t>(address.substr(1)) && typed.find('+') != typed.npos;
    if (isEmail || isNumber) return address;
    return posixError(posix::invalidArgument,
                      "\"" + address + "\" is neither an e-mail address nor a phone number with its country's code");
}

}  // namespace ether
