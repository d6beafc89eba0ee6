#include "platform/ether/TypedAddress.h"

#include "platform/contacts/PhoneNumbers.h"
#include "platform/ether/DeviceInfo.h"

namespace ether {

std::string addressFromTyped(std::string_view typed, std::string_view country) {
    const bool mayBeNumber = typed.find('@') == typed.npos;
    const auto digits = mayBeNumber ? SDCanonicalizePhoneNumber(typed, country) : std::nullopt;
    return digits ? "+" + *digits : plainAddress(typed);
}

}  // namespace ether
