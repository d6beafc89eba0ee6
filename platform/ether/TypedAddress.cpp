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
    constexpr std::string_view signs = "abcdefghijklmnopqrstuvwxyz0123456789@.!#$%&'*+-=?^_`{|}~";
    const std::string address = plainAddress(typed);
    const std::size_t at = address.find('@');
    const bool isEmail =
        at != address.npos && at > 0 && at + 1 < address.size() && address.find_first_not_of(signs) == address.npos;
    const bool isNumber = address.starts_with('+') && SDCanonicalizePhoneNumber(address, "");
    if (isEmail || isNumber) return address;
    return posixError(posix::invalidArgument,
                      "\"" + address + "\" is neither an e-mail address nor a phone number with its country's code");
}

}  // namespace ether
