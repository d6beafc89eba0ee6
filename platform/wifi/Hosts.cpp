/*
 * Plays the access point's part in joining. Once connected it offers the network's name; a device
 * that asks gets random bytes as a challenge, kept under the number of its join. A right answer
 * moves the join to joined_, a wrong one is met with Ended. The owner hears through countChanged_
 * and then reads count().
 */
#include "platform/wifi/Hosts.h"

#include "platform/crypto/Ciphers.h"
#include "platform/crypto/KeyedDigest.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Device.h"
#include "platform/wifi/HotspotPassword.h"
#include "platform/wifi/NetworkKey.h"
#include "platform/wifi/WiFiLog.h"

namespace wifi {

Hosts::Hosts(std::shared_ptr<Queue> queue, std::string name, Task countChanged)
    : name_(std::move(name)),
      countChanged_(std::move(countChanged)),
      transaction_(kondu::LauncherLine::current()->beginLastingTransaction()),
      client_(ether::ServiceID::wifi, std::move(queue),
              {.connected = [this] { client_.send(ether::joining::Offer{name_}); },
               .received = [this](const ether::Frame& frame) { received(frame); },
               .lost =
                   [this](const Error&) {
                       challenges_.clear();
                       // Emptied before the call, so that count() already gives 0.
                       if (!std::exchange(joined_, {}).empty()) countChanged_();
                   }}) {}

void Hosts::received(const ether::Frame& frame) {
    using namespace ether::joining;
    if (const auto asked = frame.as<Asked>()) {
        client_.send(Challenge{asked->join, challenges_[asked->join] = Device::current().random.bytes(proofSize)});
    } else if (const auto answer = frame.as<Answer>()) {
        // Taking the challenge out lets it serve for one answer only; a second answer, or one
        // without a challenge, is refused.
        const auto challenge = challenges_.extract(answer->join);
        if (const int refusal = challenge ? judge(challenge.mapped(), answer->data) : posix::accessDenied) {
            wifi_log.notice("A device was refused: %d", refusal);
            client_.send(Ended{answer->join, refusal});
            return;
        }
        joined_.insert(answer->join);
        client_.send(Joined{answer->join});
        countChanged_();
    } else if (const auto ended = frame.as<Ended>()) {
        challenges_.erase(ended->join);
        // A join that had only been challenged is not in joined_, so its end changes no count.
        if (joined_.erase(ended->join)) countChanged_();
    }
}

int Hosts::judge(const Bytes& challenge, const Bytes& answer) const {
    const Result<std::string> password = hotspotPassword::read();
    if (!password) return posix::tryAgain;  // the other's key may be right
    // While no password is stored, read() gives an empty one, which WPAHashPSK refuses, so the
    // device is denied.
    const Result<std::string> key = WPAHashPSK(name_, *password);
    const bool isProven = key && ciphers::equalInConstantTime(hmacSha256(*fromHex(*key), challenge), answer);
    return isProven ? 0 : posix::accessDenied;
}

}  // namespace wifi
