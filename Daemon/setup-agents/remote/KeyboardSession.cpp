#include "Daemon/setup-agents/remote/KeyboardSession.h"

#include "Daemon/setup-agents/remote/ControlMessages.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFService.h"

namespace {
constexpr Duration firstStateLimit = 30s;
}  // namespace

KeyboardSession::KeyboardSession(std::shared_ptr<Queue> queue, std::optional<SFDevice> peer,
                                 std::shared_ptr<SFKonduInterface> client)
    : peerDevice(std::move(peer)),
      client_(std::move(client)),
      answerTimer_(queue, [this] { end(SFStatusError(kSFStatusTimeout)); }) {
    session_.dispatchQueue = std::move(queue);
}

void KeyboardSession::activate() {
    session_.peerDevice = *peerDevice;
    session_.serviceIdentifier = SFServiceIdentifierControl;
    session_.eventMessageHandler = [this](const SFEventMessage& event) { received(event); };
    session_.errorHandler = [this](const Error& error) { end(error); };
    session_.activateWithCompletion([this](const Error& error) { opened(error); });
    sendPayload(SFTextInputDataForRTIDataPayload(SFRemoteTextInputPayloadFromLegacyAPI(TextOperation::startSession)));
}

void KeyboardSession::opened(const Error& error) {
    if (error || !session_.info().isProven()) return end(error ? error : SFStatusError(kSFStatusNotProven));
    answerTimer_.arm(firstStateLimit);
    for (Dictionary& headerFields : std::exchange(unsent_, {})) send(std::move(headerFields));
}

Error KeyboardSession::sendPayload(const Dictionary& data) {
    const auto payload = SFSystemPayloadForData(data);
    if (!payload || !payload->edit) return SFStatusError(kSFStatusParameter);
    return send({{controlField::payload, SFTextInputDataForSystemPayload(*payload)}});
}

Error KeyboardSession::sendKeys(TextOperation operation, std::string text) {
    if (!TextEdit{operation, text}.isValid()) return SFStatusError(kSFStatusParameter);
    Dictionary headerFields{{controlField::opcode, static_cast<unsigned>(operation)}};
    if (operation == TextOperation::insert || operation == TextOperation::set)
        headerFields[controlField::text] = std::move(text);
    return send(std::move(headerFields));
}

Error KeyboardSession::send(Dictionary headerFields) {
    if (session_.invalidated()) return SFStatusError(kSFStatusNoConnection);
    if (session_.info().isProven())
        session_.sendEvent({{.headerFields = std::move(headerFields)}});
    else
        unsent_.push_back(std::move(headerFields));
    return {};
}

// States may have been skipped, so it is the focus that tells a begin from a change.
void KeyboardSession::received(const SFEventMessage& event) {
    const auto payload = SFSystemPayloadForData(event.headerFields.get(controlField::payload, Dictionary()));
    if (!payload || !payload->state) return interactionLog.error("### Ignoring an event without a field's state");
    answerTimer_.cancel();
    const TextFieldState& state = *payload->state;
    const Dictionary data = SFTextInputDataForSystemPayload(*payload);
    client_->remoteInteractionSessionRemoteTextEvent(data);
    remoteTextEventHandler(data);

    const SFRemoteTextSessionInfo info{state.documentTraits, state.text};
    if (state.phase == TextFieldState::Phase::ended) return client_->remoteInteractionSessionTextSessionDidEnd(info);
    if (std::exchange(focus_, state.focus) == state.focus)
        return client_->remoteInteractionSessionTextSessionDidChange(info);
    client_->remoteInteractionSessionTextSessionDidBegin(info);
    textSessionDidBegin(info);
}

void KeyboardSession::end(const Error& error) {
    interactionLog.info("Session with %@ ended: %@", peerDevice->identifier, error);
    session_.invalidate();
    answerTimer_.cancel();
    unsent_.clear();
    client_->remoteInteractionSessionEnded(error);
}
