#include "platform/wifi/Station.h"

#include "platform/crypto/KeyedDigest.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/settings/DynamicStore.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/JoinMessages.h"
#include "platform/wifi/NetworkKey.h"
#include "platform/wifi/WiFiFacts.h"
#include "platform/wifi/WiFiLog.h"

namespace wifi {
namespace {

// Tells a network that was joined from one that a person has named in the fact.
constexpr std::string_view joinedNetworkKey = "com.velmar.wifi.joined";

Error joinError(int code) {
    switch (code) {
        case posix::networkUnreachable: return posixError(posix::networkUnreachable, "No such network is in reach");
        case posix::accessDenied: return posixError(posix::accessDenied, "The network has another key");
        case posix::noBuffers: return posixError(posix::noBuffers, "The network takes no more devices");
        case posix::hostUnreachable: return posixError(posix::hostUnreachable, "The network is out of reach");
        default: return posixError(posix::connectionReset, "The network has gone");
    }
}

Result<void> clearJoinedNetwork() {
    const Value joined = DynamicStore().copy(joinedNetworkKey);
    if (joined.isNull()) return {};
    TRY(Facts().update(facts::wifiNetwork, [&](std::string& network) {
        if (Value(network) == joined) network.clear();
    }));
    return DynamicStore().remove(joinedNetworkKey);
}

}  // namespace

Station::Station(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      nextSearch_(queue_, [this] { search(); }),
      deadline_(queue_, [this] { end(posixError(posix::timedOut, "The network does not answer")); }) {}

void Station::forgetNetwork() {
    const Error error = client_ ? Error() : clearJoinedNetwork().error();
    if (error) wifi_log.error("The network cannot be cleared: %{public}@", error);
}

void Station::join(std::string name, const std::string& key, Done done) {
    queue_->assertCurrent();
    if (!isWiFiNetworkName(name) || !isWiFiKey(key))
        return done(posixError(posix::invalidArgument, "Not a network's name and key"));
    if (!Facts().get(facts::wifi)) return done(posixError(posix::networkDown, "Wi-Fi is off"));
    end(posixError(posix::cancelled, "Another network is being joined"));

    name_ = std::move(name);
    key_ = secureCopy(*fromHex(key));
    done_ = std::move(done);
    searchesLeft_ = searches;
    transaction_ = kondu::LauncherLine::current()->beginLastingTransaction();
    deadline_.arm(joinTimeMax);
    client_.emplace(ether::ServiceID::wifi, queue_,
                    ether::Client::Handlers{[this] { search(); }, [this](const auto& frame) { this->received(frame); },
                                            [this](const Error&) { end(joinError(posix::connectionReset)); }});
}

void Station::search() {
    --searchesLeft_;
    client_->send(ether::joining::Join{name_});
}

void Station::received(const ether::Frame& frame) {
    using namespace ether::joining;
    if (const auto challenge = frame.as<Challenge>()) {
        client_->send(Answer{challenge->join, hmacSha256(key_, challenge->data)});
    } else if (frame.as<Joined>()) {
        joined();
    } else if (const auto ended = frame.as<Ended>()) {
        if (ended->code == posix::networkUnreachable && searchesLeft_ > 0) return nextSearch_.arm(searchPause);
        end(joinError(ended->code));
    }
}

void Station::joined() {
    deadline_.cancel();
    key_ = SecureBytes();
    Error error = DynamicStore().set(joinedNetworkKey, name_).error();
    if (!error) error = Facts().set(facts::wifiNetwork, name_).error();
    if (error) return end(error);
    wifi_log.notice("Joined the network %@", name_);
    if (const Done done = std::exchange(done_, nullptr)) done({});
}

Error Station::leave() {
    queue_->assertCurrent();
    if (!client_ && Facts().get(facts::wifiNetwork).empty())
        return posixError(posix::notConnected, "The device is on no network");
    end(posixError(posix::cancelled, "The network was left"));
    return Facts().set(facts::wifiNetwork, {}).error();
}

void Station::end(const Error& why) {
    if (!client_) return;
    wifi_log.notice("Not on the network %@: %{public}@", name_, why);
    client_.reset();
    nextSearch_.cancel();
    deadline_.cancel();
    key_ = SecureBytes();
    forgetNetwork();
    transaction_.cancel();
    if (const Done done = std::exchange(done_, nullptr)) done(why);
}

}  // namespace wifi
