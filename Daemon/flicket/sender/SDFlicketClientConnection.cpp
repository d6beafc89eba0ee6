// How a client reaches its receiver: resolving, the two sides of the TLS handshake, and what follows from a failure.

#include <cmath>

#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/flicket/peers/PeerValidation.h"
#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/peers/SDFlicketPeerMetric.h"
#include "Daemon/flicket/sender/SDFlicketClient.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/Certificates.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/SDVelmarIDTrust.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

namespace {

// A discovery is answered by the device itself, while an Ask stays open during the wait for an
// answer, so it gets the longer limit.
constexpr Duration discoveryTimeout = 15s, sendTimeout = 120s;
constexpr std::int32_t failuresMax = 10;
constexpr double retryDelayUnitSeconds = 0.125;

// The settings are tried in order. Disabled ZPLK or demo mode leaves the route open, and forceZPLK
// wins over browseAllInterfaces. When all interfaces are browsed, only the infrastructure
// interface is ruled out, so ZPLK can still be chosen.
NetworkRoute routeForBeaming(const SDStatusMonitor& monitor) {
    if (disableZPLK() || monitor.enableDemoMode()) return {};
    const bool requireZPLK = monitor.forceZPLK() || !monitor.browseAllInterfaces();
    if (requireZPLK) return {.requiredInterface = zplkInterfaceName};
    return {.forbiddenInterface = infrastructureInterfaceName};
}

// Whether the receiver went away, which is all that a sender sees of a cancel over there.
bool shouldCancelTransferForError(const Error& error) {
    return error.is(networkingErrorDomain, networkingError::cannotParseBody) ||
           error.is(networkingErrorDomain, networkingError::cannotParseResponse) ||
           error.is(urlErrorDomain, urlError::connectionLost) ||
           error.is(urlErrorDomain, urlError::bodyStreamExhausted) || error.is(posix::domain, posix::connectionReset);
}

}  // namespace

void SDFlicketClient::createSession() {
    // Has to be set before the session is built, because the options below read it. The same goes
    // for discover_, which selects the timeout.
    pipelining_ = !monitor_->disablePipelining() && receiverSupportsPipelining(person_);
    session_.emplace(queue_, HttpClientOptions{
                                 .route = routeForBeaming(*monitor_),
                                 .tlsVersionMax = TlsVersion::v1_2,
                                 .headers = {{std::string(kHTTPHeaderUserAgent), std::string(kFlicketUserAgent)}},
                                 .pipelining = pipelining_,
                                 .requestTimeout = discover_ ? discoveryTimeout : sendTimeout,
                                 .trust = [this](const CertificateChain& trust) { return judgeServerTrust(trust); },
                                 .identity = [this] { return clientCertificate(); },
                             });
}

bool SDFlicketClient::judgeServerTrust(const CertificateChain& trust) {
    // Kept before it is judged, so the chain is at hand even when the receiver is turned down.
    serverTrust_ = trust;
    if (!evaluateReceiverTrust(trust)) {
        flicket_log.error("Failed to validate Velmar ID certificate of receiver %@", personID());
        return false;
    }
    flicket_log.notice("Validated Velmar ID certificate of receiver %@", personID());
    // A passed check means that the Ask can now reach the receiver, so the delegate learns that an
    // answer is awaited. A discovery reports no such step.
    if (!discover_) notifyClientForEvent(kSFOperationEventWaitForAnswer);
    return true;
}

bool SDFlicketClient::evaluateReceiverTrust(const CertificateChain& trust) const {
    if (person_.velmarID.empty()) return true;
    const auto chain = copyCertificateChainFromTrust(trust);
    const auto identity = monitor_->verifiedIdentityForVelmarID(person_.velmarID);
    // A chain that cannot be copied counts the same as one that fails authentication.
    if (chain && SDVelmarIDAuthenticateCertificateChainSync(*chain, identity)) return true;
    flicket_log.error("SDFlicketClient::receiver is not trusted");
    return false;
}

std::optional<SigningIdentity> SDFlicketClient::clientCertificate() const {
    // Returning nothing is not an error here: the connection goes on without a client certificate.
    if (!identity_) {
        flicket_log.notice("Sending to %@ with no Velmar ID certificate", personID());
        return {};
    }
    // The chain is built only to see that there is one. What is returned is the identity itself.
    if (SDCertificateChainForIdentity(*identity_, 1).empty()) {
        flicket_log.error("SDFlicketClient::_SDCertificateChainForIdentity returned %{public}s array", "empty");
        return {};
    }
    flicket_log.notice("Sending client certificate to %@", personID());
    return identity_;
}

void SDFlicketClient::resolve() {
    // Retries come through here too, so they end once the client is stopped or nobody listens any
    // more.
    if (cancelled_ || delegate.expired()) return;
    resolveStart_ = queue_->engine.now();
    resolver_ = std::make_unique<SDHallonetResolver>(person_.serviceName, flicketServiceType(), person_.domain, "",
                                                     SDHallonetResolver::Timeout::limited);
    resolver_->setDelegate(weakly(this, std::mem_fn(&SDFlicketClient::hallonetResolverDidChange)));
    resolver_->resolve();
}

void SDFlicketClient::hallonetResolverDidChange(SDHallonetResolver& resolver) {
    // Moved into a local because this call comes from the resolver itself: it must live until the
    // function returns, and resolver_ is free for the next try.
    const auto finished = std::move(resolver_);
    const auto url = HttpUrl::parse(resolver.url());
    if (resolver.error() || !url) {
        logFlicketInterfaceFailure();
        // A resolve can end without an error code and still give no usable URL. That case gets
        // badParameter, so the retry has a real error to report in the end.
        const int code = resolver.error() ? resolver.error() : discoveryError::badParameter;
        const Error error = code == discoveryError::timeout ? posixError(posix::timedOut) : statusError(code);
        flicket_log.error("Hallonet resolve %@ failed (%@)", resolver.name, error);
        return retryRequestForError(error);
    }
    if (metric_) metric_->hallonetResolveComplete = toSeconds(queue_->engine.now() - resolveStart_);
    serverURL_ = *url;
    otherAddresses_ = resolver.addresses();
    // The first address is used for this request and taken off the list. Of three addresses, two
    // remain in otherAddresses_. With none, the URL stays as the resolver gave it.
    if (!otherAddresses_.empty()) {
        serverURL_.address = otherAddresses_.front();
        otherAddresses_.erase(otherAddresses_.begin());
    }
    sendRequest(discover_ ? kFlicketOperationDiscover : kFlicketOperationAsk);
}

void SDFlicketClient::didFail(const Error& error) {
    if (!discover_ && shouldCancelTransferForError(error)) {
        flicket_log.notice("Connection to %@ canceled (%@)", person_.serviceName, error);
        return notifyClientForEvent(kSFOperationEventCancelled);
    }
    const bool cannotConnect = error.is(urlErrorDomain, urlError::cannotConnect);
    logFlicketInterfaceFailure();
    flicket_log.error("Connection to %@ failed (%@)", person_.serviceName, error);
    // A receiver that was killed is still announced. The browser hides it, and probes it at its own pace.
    if (error.underlying().is(posix::domain, posix::connectionRefused)) {
        // For a discovery a refusal is final. A send tells the browser and goes on to the tests
        // below, where cannotConnect still leads to a retry.
        if (discover_) return fail(error);
        SDServerBrowser::sharedBrowser()->connectionRefused(person_);
    }
    // A discovery retries whatever error gets this far, a send only a connection that could not be
    // made.
    if (discover_ || cannotConnect) return retryRequestForError(error);
    if (!error.is(urlErrorDomain, urlError::serverCertificateUntrusted)) return fail(error);
    fail(sharingOperationError(kSFOperationErrorAuthenticationFailed,
                               person_.secondaryName.empty() ? person_.displayName : person_.secondaryName));
}

void SDFlicketClient::retryRequestForError(const Error& error) {
    // The archive is written only once: a second "Ask" would have no upload to follow it.
    if (++failCount_ >= failuresMax || zipper_) return fail(error);
    // The count has just been raised, so the waits start at e × 0.125, about 0.34 s, reach about
    // 18.6 s after the fifth failure and about 17 minutes after the ninth. The tenth failure ends
    // the request.
    queue_->after(fromSeconds(std::exp(failCount_) * retryDelayUnitSeconds), weakly(this, [](SDFlicketClient& self) {
                      // The wait itself is not cancelled by stop(), so a client stopped meanwhile
                      // is caught here, before a retry is logged.
                      if (self.cancelled_) return;
                      flicket_log.notice("Retry %{public}s request for %@", self.discover_ ? "discovery" : "ask",
                                         self.personID());
                      self.resolve();
                  }));
}

void SDFlicketClient::logInterfaceUsedForSending(const NetworkAddress& remote) const {
    // The scope names the interface and is preferred in the log. The address family stands in when
    // there is none.
    const std::string_view family = remote.isIPv6() ? "IPv6" : "IPv4";
    flicket_log.notice("Flicket sending to %@ over %{public}s", personID(),
                       remote.scope.empty() ? family : std::string_view(remote.scope));
}

void SDFlicketClient::didFinishCollectingMetrics(const HttpTiming& timing) {
    if (timing.local || timing.remote)
        flicket_log.info("Connected to %@ from [%@] => [%@]", personID(), timing.local, timing.remote);
    // Without both handshake times there is nothing to split up, and the metric keeps the values
    // it had.
    if (!metric_ || !timing.secureConnectionStart || !timing.secureConnectionEnd) return;
    // The three spans follow one another. With the fetch at 0 s, the handshake from 0.05 to 0.15 s
    // and the response complete at 2.15 s, they are 0.05, 0.1 and 2 s. The first covers everything
    // before the handshake, the last the whole wait for the response.
    metric_->tcpConnectionComplete = toSeconds(*timing.secureConnectionStart - timing.fetchStart);
    metric_->tlsHandshakeComplete = toSeconds(*timing.secureConnectionEnd - *timing.secureConnectionStart);
    metric_->identityQueryComplete = toSeconds(timing.responseEnd - *timing.secureConnectionEnd);
}
