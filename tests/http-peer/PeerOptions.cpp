#include "tests/http-peer/PeerOptions.h"

#include "platform/values/Files.h"
#include "platform/values/Text.h"

PeerOptions::PeerOptions(const std::vector<std::string>& arguments) {
    for (const std::string& argument : arguments) {
        const std::size_t equals = argument.find('=');
        if (argument.starts_with("--"))
            named[argument.substr(0, equals)] = equals == std::string::npos ? "" : argument.substr(equals + 1);
        else
            words.push_back(argument);
    }
}

int PeerOptions::number(const std::string& name, int fallback) const {
    return parseNumber<int>(text(name)).value_or(fallback);
}

Result<std::optional<SigningIdentity>> PeerOptions::identity() const {
    if (!has("--identity")) return std::nullopt;
    const Bytes pem = TRY(readFile(text("--identity")));
    const PrivateKey key = TRY(PrivateKey::fromPem(asText(pem)));
    return SigningIdentity{key, TRY(chainFromPem(asText(pem)))};
}
