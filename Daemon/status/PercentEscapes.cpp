#include "Daemon/status/PercentEscapes.h"

#include "platform/values/Bytes.h"
#include "platform/values/Text.h"

std::string percentEscaped(std::string_view text, std::string_view kept) {
    constexpr std::string_view unreserved = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
    std::string escaped;
    for (const char letter : text) {
        if (unreserved.find(letter) != text.npos || kept.find(letter) != text.npos)
            escaped += letter;
        else
            escaped += '%' + upperAscii(toHex(asBytes({&letter, 1})));
    }
    return escaped;
}

std::optional<std::string> percentUnescaped(std::string_view text) {
    std::string plain;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '%') {
            plain += text[at];
            continue;
        }
        const auto byte = fromHex(text.substr(at + 1, 2));
        if (!byte || byte->empty()) return {};
        plain += asText(*byte);
        at += 2;
    }
    return plain;
}
