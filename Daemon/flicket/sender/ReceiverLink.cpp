/*
 * Takes one receiver through resolving, the TLS handshake and the requests, and reports each
 * outcome by an event. Once resolve() has found the URL, the owner calls post() or upload(), which
 * both go through send(). The status is judged before the body, the body gathers in one buffer,
 * and post() has it parsed on another queue before handing it over. validationRecord() has to come
 * before the handshake if our certificate is to be shown. As an event may destroy the link, no
 * method here touches a member after telling one.
 */
#include "Daemon/flicket/sender/ReceiverLink.h"

#include <cmath>

#include "Daemon/flicket/peers/PeerValidation.h"
#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/peers/SDFlicketPeerMetric.h"
#include "Daemon/flicket/sender/ReceiverAnswers.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/Certificates.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/SDVelmarIDTrust.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr double retryDelayUnitSeconds = 0.125;

// Disabling ZPLK or demo mode wins over forcing it, and leaves the route open. Otherwise the
// connection must use the ZPLK interface, or, when all interfaces are browsed, may use any but the
// infrastructure one.
NetworkRoute routeForBeaming(const SDStatusMonitor& monitor) {
    if (disableZPLK() || monitor.enableDemoMode()) return {};
    const bool requireZPLK = monitor.forceZPLK() || !monitor.browseAllInterfaces();
    if (requireZPLK) return {.requiredInterface = zplkInterfaceName};
    return {.forbiddenInterface = infrastructureInterfaceName};
}

// The receiver's own words, if it has any.
Error receiverFailure(const HttpHeaders& headers) {
    const Error failure = posixError(posix::brokenPipe);
    const auto reason = percentUnescaped(headers.find(kSFOperationErrorKey).value_or(""));
    // A reason that is missing, empty or wrongly escaped leaves the plain broken pipe, which
    // otherwise becomes the underlying error.
    if (!reason || reason->empty()) return failure;
    return Error{std::string(kErrorDomainSFOperation), kSFOperationErrorTransferFailed, toUtf8(toCodePoints(*reason))}
        .withUnderlying(failure);
}

// An empty error means that the answer may go on. A declined request must be sorted out by the
// caller first, or it would end as an unknown status.
Error errorOf(const HttpResponseHead& answer, std::string_view operation) {
    switch (answer.status) {
        case kFlicketStatusOK: return {};
        case kFlicketStatusNoContent:
            // An upload needs nothing from the body, whereas the other operations have an answer
            // to parse.
            if (operation == kFlicketOperationUpload) return {};
            flicket_log.error("SDFlicketClient::didReceiveResponse no content");
            return posixError(posix::badMessage);
        case kFlicketStatusBadRequest: return posixError(posix::badMessage);
        case kFlicketStatusExpectationFailed:
        case kFlicketStatusInsufficientStorage: return sharingOperationError(kSFOperationErrorNotEnoughSpace);
        case kFlicketStatusFailed: return receiverFailure(answer.headers);
        default:
            flicket_log.error("SDFlicketClient::didReceiveResponse unknown status code %ld", answer.status);
            return posixError(posix::protocolError);
    }
}

void logInterfaceUsedForSending(const std::string& person, const NetworkAddress& remote) {
    const std::string_view family = remote.isIPv6() ? "IPv6" : "IPv4";
    flicket_log.notice("Flicket sending to %@ over %{public}s", person,
                       remote.scope.empty() ? family : std::string_view(remote.scope));
}

}  // namespace

// Members are initialized in the order of their declaration. `pipelining` comes before `monitor_`
// and so asks the shared monitor itself, while `session_` comes after both and may use them. Trust
// and identity are given as functions, so the handshake sees the state of that moment and not that
// of construction.
ReceiverLink::ReceiverLink(const SFNode& person, std::string_view firstRequest, Limits limits, Events events)
    : pipelining(!SDStatusMonitor::sharedMonitor()->disablePipelining() && receiverSupportsPipelining(person)),
      monitor_(SDStatusMonitor::sharedMonitor()),
      person_(person),
      metric_(SDFlicketPeerMetric::of(person)),
      firstRequest_(firstRequest),
      events_(std::move(events)),
      session_(Program::current().mainQueue,
               {
                   .route = routeForBeaming(*monitor_),
                   .tlsVersionMax = TlsVersion::v1_2,
                   .headers = {{std::string(kHTTPHeaderUserAgent), std::string(kFlicketUserAgent)}},
                   .pipelining = pipelining,
                   .requestTimeout = limits.requestTime,
                   .trust = [this](const CertificateChain& trust) { return judgeServerTrust(trust); },
                   .identity = [this] { return clientCertificate(); },
               }),
      failuresMax_(limits.failures),
      retryTimer_(Program::current().mainQueue, [this] {
          flicket_log.notice("Retry %{public}s request for %@", firstRequest_, person_.realName);
          tell(&Events::retry);
      }) {}

bool ReceiverLink::judgeServerTrust(const CertificateChain& trust) {
    // Stored before `trusted` is told, so that the owner can read serverTrust() inside that event.
    serverTrust_ = trust;
    if (!evaluateReceiverTrust(trust)) {
        flicket_log.error("Failed to validate Velmar ID certificate of receiver %@", person_.realName);
        return false;
    }
    flicket_log.notice("Validated Velmar ID certificate of receiver %@", person_.realName);
    tell(&Events::trusted);
    return true;
}

bool ReceiverLink::evaluateReceiverTrust(const CertificateChain& trust) const {
    // Without a Velmar ID there is no identity to compare with, and the connection goes on with
    // whatever certificate the receiver has.
    if (person_.velmarID.empty()) return true;
    const auto chain = copyCertificateChainFromTrust(trust);
    const auto identity = monitor_->verifiedIdentityForVelmarID(person_.velmarID);
    if (chain && SDVelmarIDAuthenticateCertificateChainSync(*chain, identity)) return true;
    flicket_log.error("SDFlicketClient::receiver is not trusted");
    return false;
}

std::optional<SigningIdentity> ReceiverLink::clientCertificate() const {
    // Only validationRecord() sets the identity, so a link that never asked for the record shows
    // no certificate.
    if (!identity_) {
        flicket_log.notice("Sending to %@ with no Velmar ID certificate", person_.realName);
        return {};
    }
    // An identity that yields not even one certificate is treated like none: the handshake goes on
    // without it.
    if (SDCertificateChainForIdentity(*identity_, 1).empty()) {
        flicket_log.error("SDFlicketClient::_SDCertificateChainForIdentity returned %{public}s array", "empty");
        return {};
    }
    flicket_log.notice("Sending client certificate to %@", person_.realName);
    return identity_;
}

// Also called again after each `retry` event, with a new resolver, since the previous one was
// given up when it reported.
void ReceiverLink::resolve() {
    resolveStart_ = Program::current().engine.now();
    resolver_ = std::make_unique<SDHallonetResolver>(person_.serviceName, flicketServiceType(), person_.domain, "",
                                                     SDHallonetResolver::Timeout::limited);
    resolver_->setDelegate([this](SDHallonetResolver& resolver) { hallonetResolverDidChange(resolver); });
    resolver_->resolve();
}

void ReceiverLink::hallonetResolverDidChange(SDHallonetResolver& resolver) {
    // Keeps the resolver alive until this method returns, even if an event destroys the link or
    // the owner resolves anew. The reference passed in stays valid for the same reason.
    const auto finished = std::move(resolver_);
    const auto url = HttpUrl::parse(resolver.url());
    if (resolver.error() || !url) {
        logFlicketInterfaceFailure(disableZPLK());
        // A URL that cannot be parsed is a failure too, although the resolver itself reports no
        // error.
        const int code = resolver.error() ? resolver.error() : discoveryError::badParameter;
        const Error error = code == discoveryError::timeout ? posixError(posix::timedOut) : statusError(code);
        flicket_log.error("Hallonet resolve %@ failed (%@)", resolver.name, error);
        return retry(error);
    }
    if (metric_) metric_->hallonetResolveComplete = toSeconds(Program::current().engine.now() - resolveStart_);
    serverURL_ = *url;
    otherAddresses_ = resolver.addresses();
    // The first address goes into the URL and the others travel beside it: from A, B and C the URL
    // gets A, and B and C remain. With no addresses the URL stays as it was parsed.
    if (!otherAddresses_.empty()) {
        serverURL_.address = otherAddresses_.front();
        otherAddresses_.erase(otherAddresses_.begin());
    }
    tell(&Events::resolved);
}

void ReceiverLink::retry(const Error& error) {
    // The count covers the whole life of the link and is not reset by success. A limit of 3 thus
    // allows two pauses, and the third failure is final.
    if (++failCount_ >= failuresMax_) return tell(&Events::failed, error);
    // The pause grows by a factor of e: about 0.34 seconds after the first failure, 0.92 after the
    // second and 2.5 after the third.
    retryTimer_.arm(fromSeconds(std::exp(failCount_) * retryDelayUnitSeconds));
}

// Any count reaches a limit of 0, so the next failure is final. A pause that is already running
// still ends in a `retry` event.
void ReceiverLink::allowNoRetry() { failuresMax_ = 0; }

Dictionary ReceiverLink::validationRecord() {
    identity_ = monitor_->copyMyVelmarIDSecIdentity();
    const auto info = identity_ ? monitor_->myVelmarIDValidationRecord() : std::nullopt;
    const Bytes* record = info ? info->find<Bytes>(kVelmarIDAccountValidationRecordData) : nullptr;
    // The identity stays set even when the record is missing, so the handshake can show a
    // certificate although the message names no account.
    return record ? Dictionary{{kSFOperationSenderRecordDataKey, *record}} : Dictionary();
}

void ReceiverLink::post(std::string_view operation, const Dictionary& message, Answered answered, BodySent bodySent) {
    const bool xml = monitor_->enableXML();
    auto body = plist::write(message, xml ? plist::Format::xml : plist::Format::binary);
    // These two failures skip the retries, since the same message would fail in the same way
    // again.
    if (!body) return tell(&Events::failed, body.error());
    if (body->size() > kFlicketBodySizeMax) return tell(&Events::failed, tooManyItemsError());  // nobody would read it

    HttpClientRequest request{.otherAddresses = otherAddresses_, .body = *std::move(body)};
    request.headers.add(std::string(kHTTPHeaderContentType), std::string(xml ? kHTTPMimeTypeXML : kHTTPMimeTypeBinary));
    const auto unfold = operation == kFlicketOperationDiscover ? unfoldDiscoverAnswer : unfoldAskAnswer;
    const auto unfolded = [this, answered = std::move(answered)](const Result<Dictionary>& answer) {
        // Has to come before the answer is handed over: `answered` may destroy the link, or post
        // again and so start a new unfolding that a later cancel would end.
        unfolding_.cancel();
        answer ? answered(*answer) : retry(answer.error());
    };
    send(
        operation, std::move(request),
        [this, unfold, unfolded] { unfolding_ = unfold(std::exchange(answer_, {}), unfolded); }, std::move(bodySent));
}

void ReceiverLink::upload(HttpClientRequest request, Task arrived) {
    send(kFlicketOperationUpload, std::move(request), std::move(arrived));
}

void ReceiverLink::send(std::string_view operation, HttpClientRequest request, Task answered, BodySent bodySent) {
    request.url = serverURL_.appending(operation);
    // After Ask the connection stays open, so that the upload can follow on it. The other
    // operations ask the receiver to close it.
    if (operation != kFlicketOperationAsk)
        request.headers.add(std::string(kHTTPHeaderConnection), std::string(kHTTPClose));
    const std::size_t sizeMax = operation == kFlicketOperationDiscover ? discoverAnswerSizeMax : kFlicketBodySizeMax;
    // Only `done` is guarded by `lifetime_`. That is the last member and so the first to be
    // destroyed, which silences `done` before `session_` goes.
    session_.send(std::move(request),
                  {.bodySent = std::move(bodySent),
                   .head = [this, operation](const auto& head) { return didReceiveResponse(operation, head); },
                   .data = [this, sizeMax](const Bytes& data) { didReceiveData(data, sizeMax); },
                   .timing = [this](const HttpTiming& timing) { didFinishCollectingMetrics(timing); },
                   .done = lifetime_.guard([this, answered = std::move(answered)](const Error& error) {
                       error ? tell(&Events::broken, error) : answered();
                   })});
}

bool ReceiverLink::didReceiveResponse(std::string_view operation, const HttpResponseHead& head) {
    // Drops what an earlier answer may have left, so that two bodies never run together.
    answer_.clear();
    // Being declined is an answer and not an error, so it gets its own event and is not tried
    // again here.
    const bool declined = head.status == kFlicketStatusDeclined;
    const Error error = declined ? Error() : errorOf(head, operation);
    if (!declined && !error) {
        if (operation == kFlicketOperationAsk) logInterfaceUsedForSending(person_.realName, head.remote);
        return true;
    }
    declined ? tell(&Events::declined) : tell(&Events::failed, error);
    return false;
}

void ReceiverLink::didReceiveData(const Bytes& data, std::size_t sizeMax) {
    append(answer_, data);
    // Measured after appending, so the buffer can exceed the limit by one piece of data. A body of
    // exactly the maximum still passes.
    if (answer_.size() > sizeMax) tell(&Events::failed, posixError(posix::fileTooLarge));
}

void ReceiverLink::didFinishCollectingMetrics(const HttpTiming& timing) {
    if (timing.local || timing.remote)
        flicket_log.info("Connected to %@ from [%@] => [%@]", person_.realName, timing.local, timing.remote);
    // A request without a TLS handshake of its own, as on a connection already open, has no such
    // times. It leaves the figures of the earlier handshake in place.
    if (!metric_ || !timing.secureConnectionStart || !timing.secureConnectionEnd) return;
    // Three spans that follow each other: with a handshake from 0.2 to 0.5 seconds after the start
    // and the response ending at 0.9, they are 0.2, 0.3 and 0.4. The first also holds whatever
    // else came before the handshake.
    metric_->tcpConnectionComplete = toSeconds(*timing.secureConnectionStart - timing.fetchStart);
    metric_->tlsHandshakeComplete = toSeconds(*timing.secureConnectionEnd - *timing.secureConnectionStart);
    metric_->identityQueryComplete = toSeconds(timing.responseEnd - *timing.secureConnectionEnd);
}
