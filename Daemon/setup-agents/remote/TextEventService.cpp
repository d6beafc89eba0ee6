#include "Daemon/setup-agents/remote/TextEventService.h"

#include "Daemon/setup-agents/remote/ControlMessages.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Errors.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

constexpr Duration endOfNeedTime = 3s;           // silence alone would be noticed only after 10 s
constexpr std::size_t copiedTextMax = 56 << 10;  // a message cannot hold a longer one twice

}  // namespace

TextEventService::TextEventService(std::shared_ptr<Queue> queue, const KeyboardPeers& peers)
    : peers_(peers), silenceTimer_(queue, [this] { controlService_.setAction({}); }) {
    bleClient_->addNearbyDelegate(*this);
    interactionLog.info("Control service activate");
    SFService& service = controlService_;
    service.dispatchQueue = std::move(queue);
    service.identifier = SFServiceIdentifierControl;
    service.sessionStartedHandler = [this](const SFSessionInfo& session) { outboxes_[session.sessionID] = {}; };
    service.sessionEndedHandler = [this](const SFSessionInfo& session, Error) { outboxes_.erase(session.sessionID); };
    service.receivedObjectHandler = [this](const SFSessionInfo& session, const Dictionary& object) {
        const Dictionary* data = object.find<Dictionary>(controlField::payload);
        if (data && accepts(session.peerDevice, session.proof)) textClient_->handleTextInputData(*data);
    };
    service.receivedRequestHandler = [](auto&, auto&, auto&, const auto& respond) { respond(0, {}, {}); };
    service.eventMessageHandler = [this](const SFEventMessage& event) { legacy_serverHandleEvent(event); };
    service.requestMessageHandler = [this](const SFRequestMessage& request) { legacy_serverHandleRequest(request); };
    advertise(!textClient_->currentPayload().empty());
    service.activateWithCompletion([](const Error& error) {
        error ? interactionLog.info("### Control service activate failed: %@", error)
              : interactionLog.info("Control service activated");
    });
    textClient_->addDelegate(*this);
}

TextEventService::~TextEventService() {
    bleClient_->removeNearbyDelegate(*this);
    textClient_->removeDelegate(*this);
}

void TextEventService::legacy_serverHandleEvent(const SFEventMessage& event) {
    if (event.peerDevice.identifier == Uuid())
        return interactionLog.warning("### Ignoring event from peer with no identifier");
    if (!accepts(event.peerDevice, event.proof))
        return interactionLog.warning("### Ignoring event from unpaired peer %@", event.peerDevice);
    if (const Dictionary* data = event.headerFields.find<Dictionary>(controlField::payload)) {
        textClient_->handleTextInputData(*data);
        return interactionLog.info("Received event has RTI payload");
    }
    const auto opcode = event.headerFields.at(controlField::opcode).to<std::uint8_t>();
    if (!opcode) return interactionLog.error("### Bad event opcode: %d", kSFStatusMalformed);

    const std::string* text = event.headerFields.find<std::string>(controlField::text);
    const std::int64_t badText = !text                             ? kSFStatusMalformed
                                 : text->size() > fieldTextSizeMax ? kSFStatusTooLarge
                                                                   : SFStatus();
    switch (static_cast<TextOperation>(*opcode)) {
        case TextOperation::clear: return keys_.clearText();
        case TextOperation::backspace: return keys_.deleteTextBackward();
        case TextOperation::insert:
            return badText ? interactionLog.error("### Bad insert text text: %d", badText) : keys_.insertText(*text);
        case TextOperation::set:
            return badText ? interactionLog.error("### Bad set text text: %d", badText) : keys_.setText(*text);
        case TextOperation::commit: return keys_.commitText();
        case TextOperation::startSession:
            return interactionLog.info("Received start session (null) from %@", event.peerDevice.identifier);
        default: return interactionLog.notice("### Unknown event opcode: %d", *opcode);
    }
}

void TextEventService::legacy_serverHandleRequest(const SFRequestMessage& request) {
    if (!accepts(request.peerDevice, request.proof))
        return interactionLog.warning("### Ignoring request from unpaired peer %@", request.peerDevice);
    const auto opcode = request.headerFields.at(controlField::opcode).to<std::uint8_t>();
    if (!opcode) return interactionLog.error("### Bad request opcode: %d", kSFStatusMalformed);
    if (*opcode != controlRequestInfo) return interactionLog.notice("### Unknown request opcode: %d", *opcode);
    const std::string name = Facts().get(facts::deviceName);
    SFResponseMessage response(request);
    response.headerFields[controlField::name] = name.empty() ? "?" : name;
    controlService_.sendResponse(response);
}

void TextEventService::handleEventWithData(const Dictionary& data) {
    interactionLog.info("RTI Client event fired (%{public}@)", SFTextInputDataLogString(data));
    sendRTIPayload(data);
}

void TextEventService::sendRTIPayload(const Dictionary& data) {
    if (data.empty()) return interactionLog.error("### Send payload without data?");
    const auto payload = SFSystemPayloadForData(data);
    if (!payload || !payload->state) return interactionLog.error("### Failed to deserialize payload?");
    const TextFieldState& state = *payload->state;
    advertise(state.phase != TextFieldState::Phase::ended);

    keys_.currentText = state.text.value_or("");
    Dictionary headerFields{
        {controlField::payload, data},
        {controlField::opcode, static_cast<unsigned>(TextOperation::payload)},
        {controlField::sessionInfo, SFRemoteTextSessionInfo{state.documentTraits}.dictionaryRepresentation()}};
    if (keys_.currentText.size() <= copiedTextMax) headerFields[controlField::text] = keys_.currentText;

    unsigned addressed = 0;
    for (auto& [sessionID, outbox] : outboxes_) {
        const auto session = controlService_.session(sessionID);
        if (!session || !accepts(session->peerDevice, session->proof)) continue;
        ++addressed;
        outbox.next = headerFields;
        if (!outbox.sending) sendNext(sessionID);
    }
    interactionLog.info("Sending RTI payloads to peers (%u)", addressed);
}

void TextEventService::sendNext(std::uint64_t sessionID) {
    const auto found = outboxes_.find(sessionID);
    if (found == outboxes_.end()) return;
    std::optional<Dictionary> headerFields = std::exchange(found->second.next, std::nullopt);
    found->second.sending = headerFields.has_value();
    if (!headerFields) return;
    const SFEventMessage event{{.identifier = Device::current().random.uuid(),
                                .headerFields = *std::move(headerFields),
                                .sessionID = sessionID}};
    controlService_.sendEvent(event, [this, sessionID](const Error&) { sendNext(sessionID); });
}

void TextEventService::advertise(bool needsKeyboard) {
    if (std::exchange(needsKeyboard_, needsKeyboard) == needsKeyboard) return;
    controlService_.setAction({{adField::needsKeyboard, needsKeyboard}});
    needsKeyboard ? silenceTimer_.cancel() : silenceTimer_.arm(endOfNeedTime);
}

std::string TextEventService::description() const {
    return formatText("%s, %d sessions%s", controlService_.identifier, outboxes_.size(),
                      needsKeyboard_ ? ", needs a keyboard" : "");
}
