/*
 * Hands a Wi-Fi key from a granting session to an asking service. The session knocks, prompts for
 * the pass phrase and knocks again with each try until judge() accepts one; then it sends the key
 * as an object and asks for the verdict on it. The service keeps a Granter for each session that
 * began with a contact's proof, and its fields tell how far that peer has come, so a key that
 * arrives early is ignored. The granting end closes in finish(), the asking end drops a peer in
 * forget().
 */
#include "vuvidir/SFPasswordSharingSession.h"

#include "platform/crypto/Ciphers.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Archive.h"
#include "platform/wifi/KnownNetworks.h"
#include "platform/wifi/NetworkKey.h"
#include "vuvidir/Errors.h"

namespace {

using Progress = SFPasswordSharingEvent;

// The granting end makes all requests. It knocks until it is let in, sends the key, and asks what became of it.
constexpr std::string_view sharingStepKey = "step";
// Sent with a unary plus, which turns the enumerator into the plain int that the service reads
// back.
enum SharingStep { stepKnock = 1, stepVerdict = 2 };

}  // namespace

std::string SFPasswordSharingPassPhrase(const Device& device) {
    return Defaults(sharingPreferencesDomain, device)
        .text("pwsPassPhrase")
        .value_or("q7#Lantern-Moss.42!vR9_kettle:Wx");
}

// Compares plain numbers, so that one the enumeration does not declare still gets its name: 83
// gives "PasswordReceived".
std::string_view SFPasswordSharingEventName(SFPasswordSharingEvent event) {
    // clang-format off
    constexpr std::pair<int, std::string_view> names[] = {
        {0, "Invalid"}, {10, "Start"}, {20, "Final"}, {30, "Error"}, {31, "SessionStarted"}, {32, "SessionEnded"},
        {33, "SessionSecured"}, {40, "PreAuthStart"}, {50, "PreAuthFinish"}, {60, "SecurityStart"},
        {70, "SecurityFinished"}, {80, "PasswordSending"}, {82, "PasswordSent"}, {83, "PasswordReceived"},
        {84, "PasswordAccepted"}, {86, "PasswordDeclined"}, {100, "Finished"}};
    // clang-format on
    for (const auto& [number, name] : names)
        if (number == static_cast<int>(event)) return name;
    return "?";
}

void SFPasswordSharingSession::activate() {
    later([this] {
        // report() passes on what tell() returns. On false the steps that follow are left out,
        // here and below.
        if (!report(Progress::start)) return;
        // Without a contact the session would begin with anybody.
        if (peerDevice.contactIdentifier.empty()) return finish(SFStatusError(kSFStatusNotProven));
        if (peerDevice.requestSSID.empty()) return finish(SFStatusError(kSFStatusParameter));
        if (report(Progress::securityStart)) open();
    });
}

void SFPasswordSharingSession::open() {
    session_.dispatchQueue = dispatchQueue;
    session_.peerDevice = peerDevice;
    session_.serviceIdentifier = SFServiceIdentifierPasswordSharing;
    session_.contactIdentifier = peerDevice.contactIdentifier;
    session_.errorHandler = [this](const Error& error) { finish(error); };
    session_.activateWithCompletion([this](const Error& error) {
        if (error) return finish(error);
        const SFSessionInfo& peer = session_.info();
        // Checked before the first knock, which tells the peer this device's name and hashes.
        // Proof of another kind, or of another contact, ends the share.
        if (peer.proof != SFProof::contact || peer.contactIdentifier != session_.contactIdentifier)
            return finish(SFStatusError(kSFStatusNotProven));
        knock({{"dn", deviceName}, {"eh", hashedEmail}, {"ph", hashedPhone}});
    });
}

void SFPasswordSharingSession::tryPIN(std::string pin) {
    // One try for each prompt: a second call is ignored until an answer has prompted again.
    if (std::exchange(prompted_, false)) knock({{"passPhrase", std::move(pin)}});
}

void SFPasswordSharingSession::knock(Dictionary request) {
    // Read before the request is moved away. Only a knock that carried a pass phrase can be
    // accepted; the first one merely brings the flags and the wait for the prompt.
    const bool isTry = request.contains("passPhrase");
    session_.sendRequest({{sharingStepKey, +stepKnock}}, std::move(request),
                         [this, isTry](const Error& error, Dictionary, const Dictionary& answer) {
                             if (error) return finish(error);
                             if (isTry && answer.get("accepted", false)) return sendKey();
                             // Set before the handler runs, as it may call tryPIN() at once.
                             prompted_ = true;
                             tell(promptForPINHandler, answer.get("flags", std::uint32_t{0}), answer.get("seconds", 0));
                         });
}

Result<std::string> SFPasswordSharingSession::takeKey() {
    // Comes first, so that management's ban also covers a hotspot key.
    if (!Facts().get(facts::passwordSharingAllowed))
        return statusError(kSFStatusUnsupported, "Management does not allow it");
    // The known network and its share mode are not looked at in this case. The exchange leaves the
    // member empty, so the key is not kept here once it is taken.
    if (!hotspotPSK.empty()) return std::string(asText(std::exchange(hotspotPSK, SecureBytes())));
    const Dictionary known = TRY(WiFiCopyNetworkInfo({{kWiFiInfoName, peerDevice.requestSSID}}));
    if (WiFiShareMode{known.get(kWiFiInfoShareMode, 0)} != WiFiShareMode::shared)
        return statusError(kSFStatusUnsupported, "The network is not shared");
    return known.get(kWiFiInfoKey, "");
}

void SFPasswordSharingSession::sendKey() {
    if (!report(Progress::securityFinished) || !report(Progress::passwordSending)) return;
    Result<std::string> key = takeKey();
    if (!key) return finish(key.error());
    session_.sendObject({{"nw", peerDevice.requestSSID}, {"psk", *std::move(key)}}, [this](const Error& error) {
        if (error) return finish(error);
        if (!report(Progress::passwordSent)) return;
        // Asked only once the key has been sent, since the service answers kSFStatusMalformed
        // while it has no verdict. A declined key arrives as the refusal and skips
        // passwordAccepted.
        session_.sendRequest({{sharingStepKey, +stepVerdict}}, {},
                             [this](const Error& refusal, Dictionary, Dictionary) {
                                 if (refusal || report(Progress::passwordAccepted)) finish(refusal);
                             });
    });
}

void SFPasswordSharingSession::finish(const Error& error) {
    // The first outcome stands: an error that the session reports later changes nothing.
    if (std::exchange(finished_, true)) return;
    stopped();
    tell(progressHandler, Progress::final, error ? Dictionary{{"eo", archive(error)}} : Dictionary());
}

void SFPasswordSharingSession::stopped() {
    // A pass phrase typed too late is then ignored by tryPIN().
    prompted_ = false;
    hotspotPSK = SecureBytes();
    session_.invalidate();
}

void SFPasswordSharingService::activateWithCompletion(Completion completion) {
    service_.dispatchQueue = dispatchQueue;
    service_.identifier = SFServiceIdentifierPasswordSharing;
    service_.sessionStartedHandler = [this](const SFSessionInfo& session) {
        if (session.proof != SFProof::contact) return service_.endSession(session.sessionID, kSFStatusNotProven);
        // The subscript alone creates the Granter. Requests and keys are taken only from sessions
        // that have one.
        granters_[session.sessionID];
    };
    service_.sessionEndedHandler = [this](const SFSessionInfo& session, Error) { forget(session.sessionID); };
    service_.receivedRequestHandler = std::bind_front(&SFPasswordSharingService::receivedRequest, this);
    service_.receivedObjectHandler = std::bind_front(&SFPasswordSharingService::receivedKey, this);
    service_.activateWithCompletion(std::move(completion));
}

void SFPasswordSharingService::receivedRequest(const SFSessionInfo& session, const Dictionary& header,
                                               const Dictionary& object, const SFService::ObjectResponder& respond) {
    const auto found = granters_.find(session.sessionID);
    if (found == granters_.end()) return respond(kSFStatusNotProven, {}, {});
    Granter& granter = found->second;
    const int step = header.get(sharingStepKey, 0);
    if (step == stepKnock) return respond(0, {}, judge(granter, object));
    if (step != stepVerdict || !granter.verdict) return respond(kSFStatusMalformed, {}, {});
    // Answered first, because forget() may tell finishedHandler, which promises that the sender
    // has been told.
    respond(*granter.verdict, {}, {});
    forget(session.sessionID);
}

Dictionary SFPasswordSharingService::judge(Granter& granter, const Dictionary& request) {
    // Later knocks carry no name, so the one from the first is kept.
    granter.name = request.get("dn", granter.name);
    std::uint32_t flags = 0;
    // During a wait a pass phrase is neither compared nor counted, so even the right one gets just
    // the throttled flag and the seconds left.
    if (const auto* tried = request.find<std::string>("passPhrase"); tried && judge_.secondsToWait() == 0) {
        // The time taken does not show how much of a wrong pass phrase was right.
        if (ciphers::equalInConstantTime(asBytes(*tried), asBytes(passPhrase))) {
            judge_.countRight();
            granter.knowsPassPhrase = true;
            return {{"accepted", true}};
        }
        judge_.countWrong();
        flags = SFPINFlagWrong;
    }
    // Read again, since the wrong try just counted may have begun a wait. If that is 60 seconds,
    // the answer has both flags and 60; a first knock with no wait running gets 0 and 0.
    const int seconds = judge_.secondsToWait();
    return {{"flags", seconds > 0 ? flags | SFPINFlagThrottled : flags}, {"seconds", seconds}};
}

void SFPasswordSharingService::receivedKey(const SFSessionInfo& session, const Dictionary& object) {
    const auto found = granters_.find(session.sessionID);
    // The first key decides: once there is a verdict, another key is dropped without a word.
    if (found == granters_.end() || !found->second.knowsPassPhrase || found->second.verdict) return;
    const std::string key = object.get("psk", "");
    // A key for another network, or one that cannot be a Wi-Fi key, is declined without asking
    // keyHandler.
    if (object.get("nw", "") != network || !isWiFiKey(key)) {
        found->second.verdict = kSFStatusParameter;
        return;
    }
    Error refusal;
    // Works on copies of the handler and the name. The Granter is touched again only if tell()
    // returns true. Without an error the code is 0, which stands for a key that was taken.
    const auto offer = [&, handler = keyHandler, name = found->second.name] { refusal = handler(key, name).error(); };
    if (tell(Task(offer))) found->second.verdict = refusal.code;
}

void SFPasswordSharingService::forget(std::uint64_t sessionID) {
    // Taken out before the handler is told. When the session's end follows an answered verdict,
    // nothing is found and finishedHandler is not called twice. A Granter without a verdict does
    // not equal 0, so it finishes nothing.
    const auto granter = granters_.extract(sessionID);
    if (granter && granter.mapped().verdict == 0) tell(finishedHandler);
}
