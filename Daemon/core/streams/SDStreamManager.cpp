#include "Daemon/core/streams/SDStreamManager.h"

#include <algorithm>

#include "Daemon/metrics/DaemonMetrics.h"
#include "Daemon/status/AccountChange.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/crypto/Ciphers.h"
#include "platform/kondu/Holdings.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"
#include "vuvidir/Queues.h"

namespace {

constexpr std::size_t tokenSize = 32, publishedNameSize = 8;
constexpr Duration pauseAfterFailure = 3s;

Result<SigningIdentity> ownIdentity() {
    if (auto identity = SDStatusMonitor::sharedMonitor()->copyMyVelmarIDSecIdentity()) return *std::move(identity);
    return SFStatusError(kSFStatusNoAccount);
}

}  // namespace

SDStreamManager::SDStreamManager()
    : queue_(SFMainQueue()),
      network_(Network::current()),
      discovery_(ServiceDiscovery::current()),
      publishAgain_(queue_, [this] { publishOnceMore(); }) {
    const auto center = NotificationCenter::current();
    observers_.push_back(
        center->observeOn(queue_, kStatusDebugInfoRequested, [this](const Notification&) { logState(); }));
    observers_.push_back(center->observeOn(queue_, kStatusVelmarIDChanged, [this](const Notification& note) {
        if (AccountChange::in(note).signsOut()) signedOut();
    }));
}

Result<SFCompanionTicket> SDStreamManager::offer(const Owner& owner, const std::string& name,
                                                 std::shared_ptr<SFCompanionServiceClient> client) {
    queue_->assertCurrent();
    if (!client || name.empty() || name.size() > serviceNameSizeMax) return SFStatusError(kSFStatusParameter);
    if (offers_.size() >= servicesMax) return posixError(posix::noMemory);
    TRY(ownIdentity());
    std::erase_if(offers_, [&](const Offer& offer) { return offer.service.owner == owner && offer.name == name; });
    constexpr kondu::Holdings::Kind services{"companion services", servicesPerProcessMax};
    auto place = queue_->program.shared<kondu::Holdings>()->take(owner->process, services);
    if (!place) return posixError(posix::noMemory, "the program offers too many services");
    TRY(ensureListening());

    Device& device = queue_->program.device;
    offers_.push_back({name, toHex(device.random.bytes(tokenSize)), {owner, std::move(client)}, std::move(*place)});
    return SFCompanionTicket{Facts(device).get(facts::deviceID), name, offers_.back().token, publishedName_};
}

Result<void> SDStreamManager::ensureListening() {
    if (listener_.port != 0) return {};
    const auto accepted = [this](NetworkConnection connection) {
        if (const auto handler = addHandler())
            (*handler)->answer(std::move(connection.stream), [this](const auto& ticket) { return serviceFor(ticket); });
    };
    auto listener = network_->listen(usualPort, "", queue_, accepted);
    if (!listener) listener = TRY(network_->listen(0, "", queue_, accepted));

    publishedName_ = toHex(queue_->program.device.random.bytes(publishedNameSize));
    TRY(publish(listener->port));
    listener_ = std::move(*listener);
    return {};
}

// Tickets hold the name, so a publication that fails comes back under the same.
Result<void> SDStreamManager::publish(std::uint16_t port) {
    const ServiceInstance instance{publishedName_, std::string(kSDCompanionServiceType), std::string(kSFLocalDomain)};
    publication_ = TRY(discovery_->publish(instance, port, {}, allInterfaces, [this](const Error& error) {
        if (!error) return;
        daemon_log.error("The companion services cannot be published: %@", error);
        publishAgain_.arm(pauseAfterFailure);
    }));
    return {};
}

void SDStreamManager::publishOnceMore() {
    publication_ = nullptr;
    if (!publish(listener_.port)) publishAgain_.arm(pauseAfterFailure);
}

void SDStreamManager::withdraw(const Owner& owner, const std::string& name) {
    withdrawIf([&](const Offer& offer) { return offer.service.owner == owner && offer.name == name; });
}

void SDStreamManager::withdrawIf(const std::function<bool(const Offer&)>& goes) {
    queue_->assertCurrent();
    std::erase_if(offers_, goes);
    if (!offers_.empty()) return;
    listener_ = {};
    publication_ = nullptr;
    publishAgain_.cancel();
}

void SDStreamManager::open(const Owner& owner, SFCompanionTicket ticket,
                           std::shared_ptr<SFCompanionStreamEnd> clientsEnd, SFCompanionStreamReply reply) {
    queue_->assertCurrent();
    if (!clientsEnd || ticket.name.empty() || ticket.token.empty())
        return reply.fail(SFStatusError(kSFStatusParameter));
    const auto handler = addHandler();
    if (!handler) return reply.fail(handler.error());
    (*handler)->call(network_, *discovery_, std::move(ticket), owner, std::move(clientsEnd), std::move(reply));
}

// Strangers keep nobody out: the oldest connection that has proved nothing gives way.
Result<std::shared_ptr<SDStreamHandler>> SDStreamManager::addHandler() {
    SigningIdentity identity = TRY(ownIdentity());
    if (handlers_.size() >= connectionsMax) {
        const auto unproven = std::ranges::find_if(handlers_, [](const auto& handler) { return !handler->owner(); });
        if (unproven == handlers_.end()) return posixError(posix::noMemory, "there are too many streams");
        (*unproven)->cut(posixError(posix::connectionAborted));
        handlers_.erase(unproven);
    }
    const auto finished = lifetime_.guard([this](SDStreamHandler& ended) {
        std::erase_if(handlers_, [&](const auto& handler) { return handler.get() == &ended; });
    });
    return handlers_.emplace_back(std::make_shared<SDStreamHandler>(queue_, std::move(identity), finished));
}

std::optional<SDStreamHandler::Service> SDStreamManager::serviceFor(const SFCompanionTicket& ticket) const {
    for (const Offer& offer : offers_)
        if (offer.name == ticket.service && ciphers::equalInConstantTime(asBytes(offer.token), asBytes(ticket.token)))
            return offer.service;
    return {};
}

void SDStreamManager::ownerHasGone(const Owner& owner) {
    withdrawIf([&](const Offer& offer) { return offer.service.owner == owner; });
    for (const auto& handler : handlers_)
        if (handler->owner() == owner.get()) handler->ownerHasGone();
}

void SDStreamManager::signedOut() {
    withdrawIf([](const Offer&) { return true; });
    for (const auto& handler : handlers_) handler->cut(SFStatusError(kSFStatusNoAccount));
}

void SDStreamManager::logState() const {
    std::vector<std::string> lines;
    for (const Offer& offer : offers_)
        lines.push_back(formatText("Service: %@ of %@", offer.name, offer.service.owner->bundleID));
    for (const auto& handler : handlers_) lines.push_back(handler->description());
    logDebugClassInfo("SDStreamManager", lines);
}
