#include "tools/air/things/Guest.h"

#include "platform/crypto/Digest.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/values/Json.h"
#include "tools/air/things/Need.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFPasswordSharingSession.h"
#include "vuvidir/SFVelmarIDTrust.h"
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

// A guest has no address book: any account of its own server may give it a key.
Result<std::string> anyAccount(const CertificateChain& chain, const Certificate& anchor, Date now) {
    TRY(verifyChain(chain, anchor, now));
    const std::string name = chain.front().commonName().value_or("");
    if (!name.starts_with(SFVelmarIDCommonNamePrefix)) return SFStatusError(kSFStatusNotProven);
    return name;
}

struct GuestOptions {
    std::string network, address;
    std::optional<SignIn> signIn;  // without it the address is only claimed
    std::optional<std::string> saveFile;
};

class Guest final : public Thing {
public:
    Guest(Body& body, GuestOptions options)
        : body_(body),
          options_(std::move(options)),
          need_(body, "the password of \"" + options_.network + "\"",
                {{adField::actionType, SFDeviceActionWiFiPassword},
                 {adField::classCode, 1u},
                 {adField::requestSSID, options_.network},
                 {adField::contactHashes, contactHashesOf(options_.address)}}) {}

    Result<void> start() override {
        if (options_.signIn)
            serveAs(TRY(body_.setting.signIn(*options_.signIn)));
        else
            body_.serveSessions();
        service_.network = options_.network;
        service_.passPhrase = SFPasswordSharingPassPhrase(body_.device);
        service_.keyHandler = std::bind_front(&Guest::take, this);
        service_.finishedHandler = [this] { std::ignore = need_.end(); };
        service_.activateWithCompletion([](const Error& error) {
            if (error) Terminal::current()->fail(error);
        });
        return need_.renew();
    }

private:
    void serveAs(const ThingAccount& account) {
        body_.serveSessions([&](nearby::SessionHost& host) {
            host.ownAccount = [own = account.own] { return own; };
            const auto check = [anchor = account.anchor, queue = body_.queue](const CertificateChain& chain) {
                return anyAccount(chain, anchor, queue->engine.wallTime());
            };
            host.isAccount = [check](const CertificateChain& chain) { return !check(chain).error(); };
            host.judgeAccount = [check, queue = body_.queue](const CertificateChain& chain, auto, auto, auto judged) {
                queue->async(std::bind_front(judged, check(chain)));
            };
        });
    }

    Result<void> take(const std::string& key, const std::string& granter) const {
        if (!need_.stands()) return SFStatusError(kSFStatusPeerCancelled);
        if (options_.saveFile) {
            const std::string text = json::write(Dictionary{{"network", options_.network}, {"key", key}}) + "\n";
            if (const Error error = replaceFile(std::filesystem::absolute(*options_.saveFile), asBytes(text)).error()) {
                body_.say("cannot save the password: " + error.text + ".");
                return SFStatusError(kSFStatusNoResources);
            }
        }
        body_.say("got the password of \"" + options_.network + (granter.empty() ? "\"." : "\" from " + granter + "."));
        return {};
    }

    Body& body_;
    const GuestOptions options_;
    Need need_;
    SFPasswordSharingService service_;
};

}  // namespace

Made makeGuest(Body& body, Arguments& options) {
    const auto network = takeOption(options, "--wants"), address = takeOption(options, "--as"),
               server = takeOption(options, "--server"), anchor = takeOption(options, "--anchor"),
               account = takeOption(options, "--account");
    if (!network || !address) return cli::misuse("a guest needs --wants NETWORK and --as ADDRESS");
    if ((server || anchor || account) && !(server && anchor))
        return cli::misuse("a guest signs in with both --server URL and --anchor FILE");
    TRY(adField::parse(adField::requestSSID, *network));
    GuestOptions guest{*network, *address, {}, takeOption(options, "--save")};
    if (server) guest.signIn = SignIn{account.value_or(*address), *server, *anchor};
    return std::make_unique<Guest>(body, std::move(guest));
}

}  // namespace things
