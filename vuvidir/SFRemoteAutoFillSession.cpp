/*
 * Carries a user name and password from a granting session to an asking service. The session pairs
 * by PIN, asks for the context, lets its client pick, and sends the pick or a status before it
 * completes. The service notes sessions in unanswered_ while it is asking, and only these may make
 * requests. Credentials end the asking, and with it the other sessions that still wait; a refusal
 * leaves it on, so that another device can answer.
 */
#include "vuvidir/SFRemoteAutoFillSession.h"

#include <algorithm>

#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

// The granting end makes both requests: it asks what the password is for, and then gives it or a status.
constexpr std::string_view stepKey = "step";
enum AutoFillStep { stepContext = 1, stepCredential = 2 };

}  // namespace

void SFRemoteAutoFillSession::activate() {
    session_.dispatchQueue = dispatchQueue;
    session_.peerDevice = peerDevice;
    session_.serviceIdentifier = SFServiceIdentifierRemoteAutoFill;
    session_.promptForPINHandler = [this](std::uint32_t flags, int seconds) {
        tell(promptForPINHandler, flags, seconds);
    };
    session_.errorHandler = [this](const Error& error) { complete(error); };
    session_.activateWithCompletion([this](const Error& error) {
        if (error) return complete(error);
        session_.pairSetup(SFSession::StayPaired::yes,
                           [this](const Error& failure) { failure ? complete(failure) : paired(); });
    });
}

void SFRemoteAutoFillSession::paired() {
    // A pair setup without an error is not enough: the session itself must be proven before the
    // client is told or the context asked for.
    if (!session_.info().isProven()) return complete(SFStatusError(kSFStatusNotProven));
    if (!tell(pairingFinishedHandler)) return;
    session_.sendRequest({{stepKey, +stepContext}}, {}, [this](const Error& error, Dictionary, Dictionary context) {
        error ? complete(error) : promptForPicker(context);
    });
}

void SFRemoteAutoFillSession::promptForPicker(const Dictionary& context) {
    const SFCredentialsHandler onQueue = guard([this](auto... pick) { answer(std::move(pick)...); });
    tell(promptForPickerHandler, recordFields::decode<SFAutoFillContext>(context),
         [queue = dispatchQueue, onQueue](std::string username, std::string password, Error error) {
             queue->async(std::bind_front(onQueue, std::move(username), std::move(password), std::move(error)));
         });
}

void SFRemoteAutoFillSession::answer(std::string username, std::string password, Error error) {
    if (answered_) return;
    // Set from now on even if the pick succeeded: having a value means answered, and the Error in
    // it tells how. A second pick is ignored.
    answered_ = error;
    // An error whose code is 0 is sent as kSFStatusCancelled, because the service takes status 0
    // for a pick and would miss the password.
    Dictionary pick = error ? Dictionary{{"status", error.code ? error.code : kSFStatusCancelled}}
                            : Dictionary{{"username", std::move(username)}, {"password", std::move(password)}};
    session_.sendRequest({{stepKey, +stepCredential}}, std::move(pick),
                         [this](const Error& failure, Dictionary, Dictionary) { complete(failure); });
}

void SFRemoteAutoFillSession::complete(const Error& error) {
    session_.invalidate();
    // The client's own refusal outranks the outcome of sending it: a cancelled pick completes with
    // that error even when the service has answered 0.
    if (answered_ && *answered_) return void(tell(completedHandler, Error(*answered_)));
    tell(completedHandler, error.is(osStatusDomain, kSFStatusEnded) ? SFStatusError(kSFStatusPeerCancelled) : error);
}

void SFRemoteAutoFillService::activateWithCompletion(Completion completion) {
    service_.dispatchQueue = dispatchQueue;
    service_.identifier = SFServiceIdentifierRemoteAutoFill;
    service_.showPINHandler = [this](const std::string& pin) { tell(showPINHandler, pin); };
    service_.hidePINHandler = [this] { tell(hidePINHandler); };
    service_.sessionStartedHandler = [this](const SFSessionInfo& session) {
        // A session that starts when nothing is asked any more is ended at once.
        asking_ ? unanswered_.push_back(session.sessionID) : service_.endSession(session.sessionID);
    };
    service_.sessionEndedHandler = [this](const SFSessionInfo& session, Error) {
        std::erase(unanswered_, session.sessionID);
    };
    service_.receivedRequestHandler = std::bind_front(&SFRemoteAutoFillService::received, this);
    service_.setPINPolicy(SFPINPolicy{.promptFlags = promptFlags, .stayPaired = true});
    // The action and the PIN policy are in place before the service is activated.
    setAsking(true);
    service_.activateWithCompletion(std::move(completion));
}

void SFRemoteAutoFillService::setAsking(bool asking) {
    asking_ = asking;
    service_.setAction({{adField::actionType, SFDeviceActionRemoteAutoFill}, {adField::needsSetup, asking}});
    if (asking) return;
    // The list is emptied before the loop, as ending a session may call sessionEndedHandler, which
    // erases from it.
    for (const std::uint64_t sessionID : std::exchange(unanswered_, {})) service_.endSession(sessionID);
}

void SFRemoteAutoFillService::received(const SFSessionInfo& session, const Dictionary& header, const Dictionary& object,
                                       const SFService::ObjectResponder& respond) {
    // Being a contact does not suffice here, even if the session counts as proven.
    if (!session.isProven() || session.proof == SFProof::contact) return respond(kSFStatusNotProven, {}, {});
    // Has answered already, or was dropped when the asking ended.
    if (std::ranges::count(unanswered_, session.sessionID) == 0) return respond(kSFStatusPeerCancelled, {}, {});
    const int step = header.get(stepKey, 0);
    if (step == stepContext) return respond(0, {}, recordFields::encode(context));

    // A missing status reads as 0, which requires both texts: a user name alone is malformed,
    // while any other status needs neither.
    const std::int64_t status = object.get("status", std::int64_t{0});
    const std::string *username = object.find<std::string>("username"),
                      *password = object.find<std::string>("password");
    if (step != stepCredential || (status == 0 && (!username || !password))) return respond(kSFStatusMalformed, {}, {});
    // Taken off the list before setAsking(false), which would otherwise end this session along
    // with those still waiting.
    std::erase(unanswered_, session.sessionID);
    respond(0, {}, {});
    if (status != 0) return void(tell(credentialsHandler, "", "", SFStatusError(status)));
    setAsking(false);
    tell(credentialsHandler, *username, *password, Error());
}
