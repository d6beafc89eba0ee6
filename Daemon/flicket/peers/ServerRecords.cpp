#include "Daemon/flicket/peers/ServerRecords.h"

#include "Daemon/status/ServiceNames.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t colorParts = 3;

std::vector<std::uint8_t> parseColor(std::string_view text) {
    std::vector<std::uint8_t> color;
    for (const std::string& part : split(text, ',')) {
        const auto number = parseNumber<std::uint8_t>(trimmed(part));
        if (!number) return {};
        color.push_back(*number);
    }
    return color.size() == colorParts ? color : std::vector<std::uint8_t>{};
}

}  // namespace

std::optional<std::uint64_t> parseFlags(std::string_view text) {
    if (!text.starts_with("0x") && !text.starts_with("0X")) return parseNumber<std::uint64_t>(text);
    std::uint64_t number = 0;
    const auto [end, problem] = std::from_chars(text.begin() + 2, text.end(), number, 16);
    return problem == std::errc{} && end == text.end() ? std::optional(number) : std::nullopt;
}

std::string txtValue(const TxtRecord& txt, std::string_view key) {
    const auto found = txt.find(std::string(key));
    return found != txt.end() && isUtf8(found->second) ? found->second : "";
}

void applyDeviceInfoRecord(SFNode& node, const TxtRecord& txt) {
    node.model = txtValue(txt, "model");
    node.color = parseColor(txtValue(txt, "casecolor"));
    node.flags = parseFlags(txtValue(txt, "diskrev"));
}

void applyNetBIOSRecord(SFNode& node, const TxtRecord& txt) { node.secondaryName = txtValue(txt, "comment"); }

void applyOptDiscRecord(SFNode& node, const TxtRecord& txt) {
    if (!txt.contains("sys")) return;
    auto system = SDDictionaryFromDiskValue(asBytes(txt.at("sys")));
    node.flags = parseFlags(system["dkVF"]);
    node.supportedMedia = parseFlags(system["dkDT"]).value_or(0);
}
