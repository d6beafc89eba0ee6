#pragma once

#include "Daemon/core/streams/SDStreamHandler.h"

// The services that clients offer to the account's other devices, and all streams. Only while a service is offered it
// listens and is published. Lives on the main queue; made for the first client that asks for a service manager.
class SDStreamManager {
public:
    static constexpr std::uint16_t usualPort = 8771;
    static constexpr std::size_t connectionsMax = 64, servicesMax = 256, servicesPerProcessMax = 64,
                                 serviceNameSizeMax = 256;

    using Owner = std::shared_ptr<const StreamOwner>;

    SDStreamManager();

    Result<SFCompanionTicket> offer(const Owner& owner, const std::string& name,
                                    std::shared_ptr<SFCompanionServiceClient> client);
    void withdraw(const Owner& owner, const std::string& name);
    void open(const Owner& owner, SFCompanionTicket ticket, std::shared_ptr<SFCompanionStreamEnd> clientsEnd,
              SFCompanionStreamReply reply);
    void ownerHasGone(const Owner& owner);

private:
    struct Offer {
        std::string name, token;
        SDStreamHandler::Service service;
        Subscription place;  // among its owner's
    };

    Result<void> ensureListening();
    Result<void> publish(std::uint16_t port);
    void publishOnceMore();
    void withdrawIf(const std::function<bool(const Offer&)>& goes);
    Result<std::shared_ptr<SDStreamHandler>> addHandler();
    std::optional<SDStreamHandler::Service> serviceFor(const SFCompanionTicket& ticket) const;
    void signedOut();
    void logState() const;

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<Network> network_;
    const std::shared_ptr<ServiceDiscovery> discovery_;
    std::vector<Offer> offers_;
    std::vector<std::shared_ptr<SDStreamHandler>> handlers_;  // the oldest first
    Network::Listener listener_;
    std::string publishedName_;
    std::unique_ptr<Publication> publication_;
    Timer publishAgain_;
    std::vector<Subscription> observers_;
    Lifetime lifetime_;
};
