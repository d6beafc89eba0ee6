#pragma once

#include <map>

#include "platform/bluetooth/Advertiser.h"
#include "platform/bluetooth/PairedThings.h"
#include "platform/ether/Client.h"
#include "platform/launch/Options.h"
#include "vuvidir/nearby/SessionHost.h"

namespace things {

inline constexpr Duration advertisingInterval = 300ms;

// The same at every start, so that what has paired with the thing knows it again.
Uuid identifierOf(std::string_view name);

struct SignIn {
    std::string name, server;
    Path anchorFile;
};

struct ThingAccount {
    nearby::SessionHost::Account own;
    Certificate anchor;  // of all accounts that it believes
};

// What every simulated thing has: a name and a place in the neighbourhood, a radio, a folder, and its user's lines.
// It makes the running program speak for the thing, so a program has one. Lives on the main queue.
class Body {
public:
    struct Setting {
        std::string name;
        ether::DeviceID near;  // the device beside which it lies
        // Enters things in that device's list, as if its user had paired them earlier.
        std::function<Result<void>(const std::vector<bluetooth::PairedThing>&)> enterAsPaired;
        std::function<Result<ThingAccount>(const SignIn&)> signIn;  // waits for the account server
    };
    using LineHandler = std::function<Result<void>(Arguments words)>;  // the words behind the first

    explicit Body(Setting setting);

    // Lays it 0.3 m from its device, and again whenever the neighbourhood has restarted. Completes once.
    void place(std::function<void(const Error&)> placed);

    void say(std::string_view text) const;  // prints "Name: text"

    // With its name, in place of what it has said under that type. Part 1 is heard as a second sender at the same
    // place: bluetooth::identifierOfPart().
    Result<void> advertise(bluetooth::Kind type, Dictionary fields, std::uint8_t part = 0);
    void stopAdvertising(bluetooth::Kind type, std::uint8_t part = 0) { advertisers_.erase({type, part}); }

    // From now on SFService and SFSession work in this program. `complete` may add an account, or the like.
    void serveSessions(const std::function<void(nearby::SessionHost&)>& complete = {});

    void onLine(const std::string& word, LineHandler handler) { lines_[word] = std::move(handler); }
    void onLine(const std::string& word, std::function<Result<void>()> handler);  // for a word that stands alone
    Result<void> takeLine(std::string_view line);

    const Setting setting;
    const std::string& name = setting.name;
    const Uuid identifier = identifierOf(name);
    const Bytes address{identifier.bytes.begin(), identifier.bytes.begin() + 6};
    const std::shared_ptr<Queue> queue;
    Device device;  // its own folder, with its pairing keys; it lasts from run to run

private:
    Result<Bytes> encode(Dictionary fields) const;

    std::optional<ether::Client> directory_;  // also keeps it in the neighbourhood while it is silent
    std::map<std::pair<bluetooth::Kind, std::uint8_t>, bluetooth::Advertiser> advertisers_;
    std::map<std::string, LineHandler> lines_;
};

}  // namespace things
