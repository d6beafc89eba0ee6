#include "Daemon/paired-unlock/key/StateRequest.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "vuvidir/Logs.h"

StateRequest::StateRequest(SDUnlockSessionManager& manager, Synchronise syncUnlockEnabled)
    : manager_(manager), syncUnlockEnabled_(std::move(syncUnlockEnabled)), stateTimer_(manager.queue, [this] {
          paired_unlock_log.notice("State timer fired, assuming devices are not connected");
          notifyUnlockStateWithState({},
                                     SFUnlockErrorWithCode(kSFUnlockErrorNoState, "Remote never responded with state"));
      }) {}

void StateRequest::unlockState(SFUnlockProtocol::StateReply reply) {
    if (!reply) return paired_unlock_log.error("No completion handler");
    stateHandlers_.push_back(std::move(reply));
    if (stateHandlers_.size() == 1) sendStateRequest();
}

void StateRequest::sendStateRequest() {
    paired_unlock_log.notice("Restarting state request key timer");
    stateTimer_.arm(2 * SDUnlockStateRequestSendTimeout + 5s);
    manager_.send(SDUnlockMessageType::stateRequest, SDUnlockStateRequest(),
                  lastSend_.onFailure([this](const Error& error) {
                      paired_unlock_log.error("Failed to send state request with error = %@", error);
                      notifyUnlockStateWithState(
                          {}, SFUnlockErrorWithCode(kSFUnlockErrorBadMessage, "State request failed to send"));
                  }));
}

void StateRequest::handleUnlockStateResponse(ByteView data) {
    const auto response = manager_.parseOrEmpty<SDUnlockStateResponse>(data);
    if (!response.unlockEnabled.has() || !response.passcodeEnabled.has()) {
        paired_unlock_log.error(
            "State response is missing information (has unlock enabled = %@, unlock enabled = %@, has passcode enabled "
            "= %@, passcode enabled = %@",
            response.unlockEnabled.has(), response.unlockEnabled.value(), response.passcodeEnabled.has(),
            response.passcodeEnabled.value());
        return notifyUnlockStateWithState(
            {}, SFUnlockErrorWithCode(kSFUnlockErrorBadMessage, "Response is missing information"));
    }
    syncUnlockEnabled_(response.unlockEnabled);
    notifyUnlockStateWithState(SFUnlockState{manager_.unlockEnabled(), response.passcodeEnabled}, {});
}

void StateRequest::notifyUnlockStateWithState(const std::optional<SFUnlockState>& state, const Error& error) {
    lastSend_.forget();
    paired_unlock_log.notice("Invalidating state timer");
    stateTimer_.cancel();
    for (const auto& handler : std::exchange(stateHandlers_, {})) handler(state, error);
}
