#include "vuvidir/SFTestFlags.h"

#include "platform/values/Text.h"

std::uint64_t SFTestFlagsFromString(std::string_view text) {
    text = trimmed(text);
    const bool isHexadecimal = equalIgnoringCase(text.substr(0, 2), "0x");
    if (isHexadecimal) text.remove_prefix(2);
    std::uint64_t flags = 0;
    const auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), flags, isHexadecimal ? 16 : 10);
    return problem == std::errc{} && end == text.data() + text.size() ? flags : 0;
}
