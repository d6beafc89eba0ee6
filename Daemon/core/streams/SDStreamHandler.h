#pragma once

#include "Daemon/core/streams/SDCompanionStream.h"
#include "Daemon/core/streams/ServiceDialer.h"
#include "platform/queues/Timer.h"
#include "platform/tls/TlsStream.h"
#include "vuvidir/SFCompanionProtocols.h"

// The client of the daemon to which a service or a stream belongs.
struct StreamOwner {
    std::string bundleID;
    int process = 0;
};

// One stream, from its connection to its end: proves both sides, then carries bytes between the peer and the client.
// Lives on the main queue; owned by SDStreamManager until `finished`, which comes once, as a task of its own.
class SDStreamHandler final : public SFCompanionStreamEnd, public std::enable_shared_from_this<SDStreamHandler> {
public:
    static constexpr Duration acceptLimit = 10s, closeLimit = 10min;
    static constexpr std::size_t perProcessMax = 16;

    struct Service {
        std::shared_ptr<const StreamOwner> owner;
        std::shared_ptr<SFCompanionServiceClient> client;
    };
    using FindService = std::function<std::optional<Service>(const SFCompanionTicket&)>;

    SDStreamHandler(std::shared_ptr<Queue> queue, SigningIdentity identity,
                    std::function<void(SDStreamHandler&)> finished);

    // One of these begins it.
    void answer(std::unique_ptr<Stream> incoming, FindService findService);
    void call(std::shared_ptr<Network> network, ServiceDiscovery& discovery, SFCompanionTicket ticket,
              std::shared_ptr<const StreamOwner> owner, std::shared_ptr<SFCompanionStreamEnd> clientsEnd,
              SFCompanionStreamReply reply);

    void write(Bytes data, kondu::Reply<Error> confirmed) override;
    void close(Error error) override;

    void ownerHasGone();  // a stream that it has closed is still sent to its end
    void cut(const Error& error);

    const StreamOwner* owner() const { return owner_.get(); }  // nullptr: the peer has proved nothing yet
    std::string description() const;

private:
    enum class State { dialing, awaitingAccept, awaitingRequest, awaitingClient, open, draining, over };

    bool belongTo(std::shared_ptr<const StreamOwner> owner);
    void connected(std::unique_ptr<Stream> lower, const SFCompanionTicket& ticket);
    void use(TlsStream::Layer layer);
    bool isOwnAccount(const CertificateChain& chain) const;
    bool mayRead();
    void received(SDCompanionStream::Type type, Dictionary fields);
    void requested(const SFCompanionTicket& ticket);
    void becomeOpen();
    void deliver(Bytes data);
    void sendClose();
    void tellClient(const Error& error);

    const std::shared_ptr<Queue> queue_;
    const SigningIdentity identity_;
    const std::function<void(SDStreamHandler&)> finished_;
    State state_ = State::dialing;
    Timer limit_;

    std::unique_ptr<ServiceDialer> dialer_;
    FindService findService_;
    std::shared_ptr<TlsStream> tls_;
    std::unique_ptr<SDCompanionStream> stream_;
    bool peerIsProven_ = false, closeSent_ = false;

    std::string service_;
    std::shared_ptr<const StreamOwner> owner_;
    Subscription place_;  // among its owner's
    std::shared_ptr<SFCompanionStreamEnd> clientsEnd_;
    SFCompanionStreamReply opened_;
    std::size_t unconfirmedByClient_ = 0, unsent_ = 0;
    std::int64_t bytesTransferred_ = 0;
    std::optional<Instant> openedAt_;
};

inline constexpr std::string_view kSDCompanionServiceType = "_kinvale._tcp.";
