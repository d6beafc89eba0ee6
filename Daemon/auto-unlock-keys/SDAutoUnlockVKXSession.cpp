#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXSession.h"

#include "Daemon/auto-unlock-keys/LongTermKeys.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"

namespace {

Bytes firstStepRequest(const Bytes& step, bool usingRecord) {
    SDUnlockSessionKeyExchangeRequest request;
    request.version = 1;
    request.usingRecord = usingRecord;
    request.key = step;
    return request.data();
}

std::uint32_t handleOf(const std::shared_ptr<SDAutoUnlockVKXSession>& session) {
    return session ? session->vkxSessionID() : 0;
}

}  // namespace

SDAutoUnlockVKXSession::SDAutoUnlockVKXSession(Parameters parameters) : parameters_(std::move(parameters)) {
    VKXSession::operator=(setupSession());
}

VKXSession SDAutoUnlockVKXSession::setupSession() {
    const SDVKXKeys keys{parameters_.localLTK, parameters_.remoteLTK};
    SDVKXAuthOptions options{.originator = parameters_.originator,
                             .usingEscrow = parameters_.usingEscrow,
                             .secret = parameters_.escrowSecret};
    switch (parameters_.sessionType) {
        case SDAutoUnlockVKXSessionType::pairing: return SDVKXPairingSession(keys, parameters_.originator);
        case SDAutoUnlockVKXSessionType::auth: return SDVKXAuthSession(keys, options);
        case SDAutoUnlockVKXSessionType::authorization:
            options.authorization = true;
            return parameters_.originator ? SDVKXAuthSession(keys, options) : setupAuthorizationSession();
    }
    auto_unlock_log.error("Incompatible type");
    return {};
}

VKXSession SDAutoUnlockVKXSession::setupAuthorizationSession() {
    std::optional<Bytes> form = parameters_.externalVCMContext;
    vcmContext_ = form ? SDVKXCreateAuthorizationRecordFromExternalForm(*form) : SDVKXCreateAuthorizationRecord();
    if (!vcmContext_) return {};

    auto_unlock_log.notice(form ? "VKX session using provided context" : "VKX session creating new context");
    if (!form) form = SDVKXExternalAuthorizationRecordForm(*vcmContext_);
    if (!form) {
        auto_unlock_log.error("Error creating authorization record: %d", posix::noMemory);
        return {};
    }
    return SDVKXAuthorizationRecordSession({parameters_.localLTK, parameters_.remoteLTK}, *form);
}

std::optional<Bytes> SDAutoUnlockVKXSession::generateVCMContextData() const {
    if (!vcmContext_ || !SDVKXAuthorizationRecordIsValid(*vcmContext_)) return std::nullopt;
    return SDVKXExternalAuthorizationRecordForm(*vcmContext_);
}

void SDAutoUnlockVKXSession::fixRemoteLTK(LongTermKeys& ltks) {
    auto_unlock_log.notice("Attempting to fix remote LTK");
    ltks.resignRemoteLTKForDeviceID(parameters_.deviceID);
    parameters_.remoteLTK = ltks.remoteLTKForDeviceID(parameters_.deviceID).value_or(Bytes());
}

void SDAutoUnlockVKXCache::setEscrowFirstStepData(Bytes data) {
    keyDataCache_.escrowFirstStep = firstStepRequest(data, /*usingRecord=*/true);
    keyDataCache_.escrowSessionID = handleOf(escrowVKXSession);
    escrowFirstStepData_ = std::move(data);
}

void SDAutoUnlockVKXCache::setTokenFirstStepData(Bytes data) {
    keyDataCache_.tokenFirstStep = firstStepRequest(data, /*usingRecord=*/false);
    keyDataCache_.tokenSessionID = handleOf(tokenVKXSession);
    tokenFirstStepData_ = std::move(data);
}

void SDAutoUnlockVKXCache::resetSessions() {
    for (const auto& session : {escrowVKXSession, tokenVKXSession})
        if (session) session->resetSession();
}
