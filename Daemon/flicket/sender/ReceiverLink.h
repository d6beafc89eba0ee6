#pragma once

#include "Daemon/flicket/peers/SDHallonetResolver.h"
#include "platform/http/HttpClient.h"
#include "vuvidir/SFNode.h"

class SDStatusMonitor;
struct SDFlicketPeerMetric;

// The way to one receiver, for a probe and for a sender alike: resolves it, judges its certificate, shows ours, carries
// requests and answers, and tries again after a failure. Lives on the main queue. Its owner may destroy it inside any
// event, after which none comes.
class ReceiverLink {
public:
    struct Events {
        Task resolved;                             // the time for the first request
        Task trusted = [] {};                      // the receiver has shown the certificate that it should
        Task declined;                             // it has answered that nobody wants the request
        std::function<void(const Error&)> broken;  // the connection has failed
        std::function<void(const Error&)> failed;  // and there is no use in trying again
        Task retry;                                // the time to resolve() again
    };
    using Answered = std::function<void(const Dictionary&)>;
    using BodySent = decltype(HttpTaskEvents::bodySent);

    struct Limits {
        Duration requestTime;
        int failures;
    };
    // The person must outlive it. `firstRequest`, as all operations, is one of the protocol's constants.
    ReceiverLink(const SFNode& person, std::string_view firstRequest, Limits limits, Events events);

    void resolve();
    void retry(const Error& error);  // after a pause that grows each time, until there are too many failures
    void allowNoRetry();             // what fails from now on fails for good

    // The record of our account, if there is one. The identity is fetched along with it, so that the handshake proves
    // the account which the record names.
    Dictionary validationRecord();

    // Posts a property list. An answer that cannot be read counts as a failure to try again after.
    void post(std::string_view operation, const Dictionary& message, Answered answered, BodySent bodySent = {});
    void upload(HttpClientRequest request, Task arrived);

    const CertificateChain& serverTrust() const { return serverTrust_; }

    const bool pipelining;  // decided once, since the connection cannot change its mind

private:
    // The handler is copied, since it may destroy this link.
    template <class Event, class... Arguments>
    void tell(Event Events::*event, const Arguments&... arguments) const {
        const Event handler = events_.*event;
        handler(arguments...);
    }

    bool judgeServerTrust(const CertificateChain& trust);
    bool evaluateReceiverTrust(const CertificateChain& trust) const;
    std::optional<SigningIdentity> clientCertificate() const;
    void hallonetResolverDidChange(SDHallonetResolver& resolver);
    void send(std::string_view operation, HttpClientRequest request, Task answered, BodySent bodySent = {});
    bool didReceiveResponse(std::string_view operation, const HttpResponseHead& head);
    void didReceiveData(const Bytes& data, std::size_t sizeMax);
    void didFinishCollectingMetrics(const HttpTiming& timing);

    const std::shared_ptr<SDStatusMonitor> monitor_;
    const SFNode& person_;
    const std::shared_ptr<SDFlicketPeerMetric> metric_;  // may be nullptr
    const std::string_view firstRequest_;
    const Events events_;

    HttpClient session_;
    std::unique_ptr<SDHallonetResolver> resolver_;
    Instant resolveStart_;
    HttpUrl serverURL_;
    std::vector<NetworkAddress> otherAddresses_;  // than that of the URL
    std::optional<SigningIdentity> identity_;
    CertificateChain serverTrust_;
    Bytes answer_;
    Subscription unfolding_;
    int failuresMax_, failCount_ = 0;
    Timer retryTimer_;
    Lifetime lifetime_;
};
