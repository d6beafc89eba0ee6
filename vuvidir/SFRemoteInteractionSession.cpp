#include "vuvidir/SFRemoteInteractionSession.h"

#include <algorithm>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"

using TextRequests = SFRemoteInteractionRequests;

template <class... Arguments>
void SFRemoteInteractionSession::request(void (TextRequests::*method)(Arguments...), auto... arguments) {
    if (!invalidated()) (*line().remote<TextRequests>().*method)(std::move(arguments)..., {});
}

void SFRemoteInteractionSession::activateWithCompletion(Completion completion) {
    if (invalidated()) return;
    lastSent_.typist = dispatchQueue->program.device.random.uuid();
    line().remote<TextRequests>()->remoteInteractionSessionActivate(
        peerDevice ? std::optional(peerDevice->identifier) : std::nullopt, line().exported<SFKonduInterface>(*this),
        guard([this, completion](const Error& error) {
            running_ = !error;
            tell(completion, error);
        }));
}

void SFRemoteInteractionSession::sendPayload(const Dictionary& data) {
    auto payload = SFSystemPayloadForData(data);
    if (!payload || !payload->edit || payload->edit->operation == TextOperation::startSession)
        return request(&TextRequests::remoteInteractionSessionSendPayload, data);
    ++lastSent_.number;
    editsUnderWay_ = true;
    payload->edit->mark = lastSent_;
    request(&TextRequests::remoteInteractionSessionSendPayload, SFTextInputDataForSystemPayload(*payload));
}

void SFRemoteInteractionSession::clearText() { request(&TextRequests::remoteInteractionSessionClearText); }

void SFRemoteInteractionSession::commitText() { request(&TextRequests::remoteInteractionSessionCommitText); }

void SFRemoteInteractionSession::deleteTextBackward() {
    request(&TextRequests::remoteInteractionSessionDeleteTextBackward);
}

void SFRemoteInteractionSession::insertText(std::string text) {
    request(&TextRequests::remoteInteractionSessionInsertText, std::move(text));
}

void SFRemoteInteractionSession::setText(std::string text) {
    request(&TextRequests::remoteInteractionSessionSetText, std::move(text));
}

// Edits that were meant for an earlier focus may never be applied, so a new one waits for none of them.
bool SFRemoteInteractionSession::isBehind(const TextFieldState& state) {
    if (std::exchange(focus_, state.focus) != state.focus) editsUnderWay_ = false;
    const auto mark = std::ranges::find(state.applied, lastSent_.typist, &TextEditMark::typist);
    if (mark != state.applied.end() && mark->number == lastSent_.number) editsUnderWay_ = false;
    return editsUnderWay_;
}

void SFRemoteInteractionSession::remoteInteractionSessionRemoteTextEvent(Dictionary data) {
    auto payload = SFSystemPayloadForData(data);
    if (payload && payload->state && isBehind(*payload->state)) {
        payload->state->text.reset();
        data = SFTextInputDataForSystemPayload(*payload);
    }
    tell(remoteTextEventHandler, data);
}

void SFRemoteInteractionSession::tellInfo(const InfoHandler& handler, SFRemoteTextSessionInfo info) {
    if (editsUnderWay_) info.text.reset();
    tell(handler, info);
}

void SFRemoteInteractionSession::remoteInteractionSessionTextSessionDidBegin(SFRemoteTextSessionInfo info) {
    tellInfo(textSessionDidBegin, std::move(info));
}

void SFRemoteInteractionSession::remoteInteractionSessionTextSessionDidChange(SFRemoteTextSessionInfo info) {
    tellInfo(textSessionDidChange, std::move(info));
}

void SFRemoteInteractionSession::remoteInteractionSessionTextSessionDidEnd(SFRemoteTextSessionInfo info) {
    tellInfo(textSessionDidEnd, std::move(info));
}

void SFRemoteInteractionSession::remoteInteractionSessionEnded(Error error) {
    if (std::exchange(running_, false) && tell(textSessionDidEnd, SFRemoteTextSessionInfo())) tell(errorHandler, error);
}

void SFRemoteInteractionSession::interrupted() {
    remoteInteractionSessionEnded(kondu::makeError(kondu::Failure::interrupted));
}
