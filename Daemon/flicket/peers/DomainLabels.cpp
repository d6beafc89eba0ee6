#include "Daemon/flicket/peers/DomainLabels.h"

#include "platform/values/Text.h"

namespace {

constexpr std::size_t labelSizeMax = 63, escapeDigits = 3;

char takeCharacter(std::string_view& text) {
    const char first = text.front();
    text.remove_prefix(1);
    if (first != '\\' || text.empty()) return first;

    const auto byte =
        text.size() >= escapeDigits ? parseNumber<std::uint8_t>(text.substr(0, escapeDigits)) : std::nullopt;
    const char escaped = !byte ? text.front() : *byte == 0 ? '-' : static_cast<char>(*byte);
    text.remove_prefix(byte ? escapeDigits : 1);
    return escaped;
}

}  // namespace

std::optional<std::string_view> GetNextLabel(std::string_view text, std::string& label) {
    label.clear();
    while (!text.empty() && text.front() != '.') {
        if (label.size() == labelSizeMax) return {};
        label += takeCharacter(text);
    }
    if (label.empty()) return {};
    return text.substr(text.empty() ? 0 : 1);
}

std::uint8_t CountLabels(std::string_view domain) {
    std::uint8_t count = 0;
    std::string label;
    if (!domain.empty()) domain.remove_suffix(1);
    for (std::optional rest = domain; rest && !rest->empty(); rest = GetNextLabel(*rest, label)) ++count;
    return count;
}

std::weak_ordering DomainComparatorFunction(std::string_view a, std::string_view b) {
    return std::pair(CountLabels(a), lowerAscii(a)) <=> std::pair(CountLabels(b), lowerAscii(b));
}
