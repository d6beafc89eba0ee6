/*
 * Answers the requests of the device that leads a setup or a repair. Each is decoded, checked
 * against the phase that it needs, and only then performed with the owner or handed to the file
 * transfer. The shared state is `taken_`, the session that holds the device, with its files.
 * `take` sets or replaces it, a finish clears it quietly, and `release` clears it and tells the
 * owner of the failure.
 */
#include "vuvidir/setup/Responder.h"

#include "vuvidir/Errors.h"
#include "vuvidir/setup/SetupEvents.h"
#include "vuvidir/setup/SetupSessionLog.h"
#include "vuvidir/setup/Steps.h"

namespace setup {

namespace {

bool onlyReadsLabel(const Request& request) {
    return request.verb == Request::Verb::step &&
           (request.event == SFSetupEventPreAuthStart || request.event == SFSetupEventPreAuthFinish);
}

}  // namespace

Responder::Responder(Kind kind, std::shared_ptr<Queue> queue, Owner& owner) : kind_(kind), owner_(owner) {
    service.dispatchQueue = std::move(queue);
    service.identifier = kind == Kind::repair ? repairService : setupService;
    // The handlers capture `this`, so a responder must stay where it was built.
    service.receivedRequestHandler = [this](const SFSessionInfo& session, const Dictionary&, const Dictionary& request,
                                            const auto& respond) { handle(session, request, respond); };
    service.sessionSecuredHandler = [this](const SFSessionInfo& session) {
        if (hasTaken(session)) return noteProof(session);
        std::ignore = take(session);  // one that comes too late hears so when it goes on
    };
    service.sessionEndedHandler = [this](const SFSessionInfo& session, const Error& error) {
        // A finished or displaced session is no longer the taken one, so its end is not reported
        // as a failure.
        if (hasTaken(session)) release(error ? error : SFStatusError(kSFStatusPeerCancelled));
    };
}

void Responder::handle(const SFSessionInfo& session, const Dictionary& fields,
                       const SFService::ObjectResponder& respond) {
    const auto request = recordFields::decode<Request>(fields);
    // Holds copies, since a file piece may be answered later. By then another session may be the
    // taken one, which this error must not release.
    const auto answer = [this, session, respond](const Result<Report>& report) {
        if (report) return respond(0, {}, recordFields::encode(*report));
        setupSessionLog.warning("### Refusing %@: %@", session.peerDevice.identifier, report.error());
        respond(statusOf(report.error()), {}, {});
        service.endSession(session.sessionID, statusOf(report.error()));
        if (hasTaken(session)) release(report.error());
    };
    if (const Error refusal = check(session, request).error()) return answer(refusal);
    if (request.verb != Request::Verb::filePiece) return answer(perform(session, request));
    // `check` lets a piece through only for the taken session, so `taken_` is set here.
    taken_->transfer.receive(request.content,
                             [answer](const Error& error) { error ? answer(error) : answer(Report()); });
}

Result<void> Responder::check(const SFSessionInfo& session, const Request& request) {
    if (request.kind != kind_) return SFStatusError(kSFStatusUnsupported);
    Phase phase = request.verb == Request::Verb::speakCode ? Phase::beforeProof : Phase::proven;
    if (request.verb == Request::Verb::step) phase = phaseOf(kind_, request.event);
    if (phase == Phase::none || phase == Phase::finished) return SFStatusError(kSFStatusMalformed);
    if (phase == Phase::proven && !session.isProven()) return SFStatusError(kSFStatusNotProven);
    if (hasTaken(session) || onlyReadsLabel(request)) return {};
    // A piece, an app's event or a finish cannot begin a session: a proven one that does not hold
    // the device gets `kSFStatusWrongState`.
    const bool mayBegin = request.verb == Request::Verb::step || request.verb == Request::Verb::speakCode;
    return mayBegin ? take(session) : SFStatusError(kSFStatusWrongState);
}

// A device that begins anew has given up its session before, whose end may still be on its way. Another's that is not
// proven gives way but goes on: it takes the device back if it is the first to prove the code.
Result<void> Responder::take(const SFSessionInfo& session) {
    const bool isAnothers = taken_ && taken_->peer != session.peerDevice.identifier;
    if (isAnothers && taken_->secured) return SFStatusError(kSFStatusInUse);
    // Asked before anything changes, so a refusal leaves the current session in place.
    TRY(owner_.admit(session));
    // The same device's old session is ended and reported as failed. Another's is only replaced
    // below, with neither.
    if (!isAnothers) endSession(SFStatusError(kSFStatusCancelled));
    taken_.reset(
        new Taken{session.sessionID, session.peerDevice.identifier, AffinorFileTransferSession(service.dispatchQueue)});
    if (kind_ == Kind::phone) {
        taken_->transfer.receivedItemHandler = [this](AffinorFileTransferItem item) {
            taken_->files[item.filename] = std::move(item.content);
            item.completionHandler({});
        };
        taken_->transfer.activate();
    }
    // When the secured handler led here, the proof has already happened and must be noted now.
    noteProof(session);
    return {};
}

Result<Report> Responder::perform(const SFSessionInfo& session, const Request& request) {
    switch (request.verb) {
        case Request::Verb::step: {
            const Report report = TRY(owner_.takeStep(request.event));
            // Before the proof, or for a session that only reads the label, the rest keeps its
            // defaults: `problems` of 5 goes out as 0.
            return hasTaken(session) && session.isProven() ? report : Report{.label = report.label};
        }
        case Request::Verb::speakCode: owner_.speakCode(); break;
        case Request::Verb::appEvent: owner_.receivedAppEvent(request.content); break;
        case Request::Verb::finish:
            if (!request.settings) return SFStatusError(kSFStatusMissingValue);
            // A failure leaves `taken_` set, so that `answer` releases it and the owner hears of
            // it. The reset must come after, because `files` lives in `taken_`.
            TRY(owner_.keep(*request.settings, taken_->files));
            taken_.reset();
            break;
        default: return SFStatusError(kSFStatusUnsupported);
    }
    return Report();
}

void Responder::noteProof(const SFSessionInfo& session) {
    // Both `take` and the secured handler come here; the exchange lets the owner hear of the proof
    // once for each taken session.
    if (hasTaken(session) && session.isProven() && !std::exchange(taken_->secured, true)) owner_.secured();
}

void Responder::askToTypeCode() {
    if (taken_) service.sendObject(taken_->sessionID, {{deviceEventKey, +SFSetupEventPINPair}});
}

void Responder::endSession(const Error& reason) {
    if (!taken_) return;
    service.endSession(taken_->sessionID, statusOf(reason));
    release(reason);
}

void Responder::release(const Error& reason) {
    taken_.reset();
    owner_.failed(reason);
}

}  // namespace setup
