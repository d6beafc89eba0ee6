#include "tools/air/things/Guest.h"

#include "platform/crypto/Digest.h"
#include "platform/ether/DeviceInfo.h"
#include "tools/air/things/Need.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace things {

namespace {

// There is room for three addresses; a number is hashed as its digits alone.
Bytes contactHashesOf(std::string_view address) {
    constexpr int places = 3, hashSize = 3;
    const std::string plain = ether::plainAddress(address);
    const Bytes digest = sha256(plain.starts_with('+') && plain.find('@') == plain.npos ? plain.substr(1) : plain);
    Bytes hashes;
    for (int place = 0; place < places; ++place) append(hashes, ByteView(digest).first(hashSize));
    return hashes;
}

class Guest final : public Thing {
public:
    Guest(Body& body, const std::string& network, const std::string& address)
        : need_(body, "the password of \"" + network + "\"",
                {{adField::actionType, SFDeviceActionWiFiPassword},
                 {adField::classCode, 1u},
                 {adField::requestSSID, network},
                 {adField::contactHashes, contactHashesOf(address)}}) {}

    Result<void> start() override { return need_.renew(); }

private:
    Need need_;
};

}  // namespace

Made makeGuest(Body& body, Arguments& options) {
    const std::optional<std::string> network = takeOption(options, "--wants"), address = takeOption(options, "--as");
    if (!network || !address) return cli::misuse("a guest needs --wants NETWORK and --as ADDRESS");
    TRY(adField::parse(adField::requestSSID, *network));
    return std::make_unique<Guest>(body, *network, *address);
}

}  // namespace things
