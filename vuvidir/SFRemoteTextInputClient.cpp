#include "vuvidir/SFRemoteTextInputClient.h"

#include "vuvidir/Logs.h"
#include "vuvidir/Names.h"

void SFRemoteTextInputClient::activate() {
    if (invalidated() || fields_ || sourceSession_) return;
    if (end_ == End::field) {
        fields_ = std::make_unique<textinput::FieldService>(dispatchQueue, std::string(kSFEntitlementClient),
                                                            [this](const auto& state) { fieldChanged(state); });
        return;
    }
    sourceSession_ = std::make_shared<RemoteTextInputSystemSourceSession>();
    // At once: a state of the far field that comes in between would take back what was just typed.
    sourceSession_->editHandler =
        guard([this](const TextEdit& edit) { tell(eventHandler, SFTextInputDataForSystemPayload({.edit = edit})); });
}

void SFRemoteTextInputClient::stopped() {
    fields_.reset();
    sourceSession_.reset();
}

void SFRemoteTextInputClient::handleTextInputData(const Dictionary& data) {
    auto payload = SFSystemPayloadForData(data);
    if (payload && payload->state && sourceSession_)
        return std::shared_ptr(sourceSession_)->handleState(*payload->state);
    if (!payload || !payload->edit || !fields_) return remote_log.error("### Ignoring text input data");
    if (payload->edit->operation == TextOperation::startSession) return report(fields_->state());
    if (!fields_->sendEdit(*std::move(payload->edit))) remote_log.error("### Too many edits wait");
}

void SFRemoteTextInputClient::handleUsername(std::string username, std::string password) {
    if (!fields_) return;
    const bool isSecure = fields_->state().documentTraits.secureTextEntry;
    fields_->sendEdit({TextOperation::set, std::move(isSecure ? password : username)});
}

Dictionary SFRemoteTextInputClient::currentPayload() const {
    const TextFieldState state = fields_ ? fields_->state() : TextFieldState();
    return state.phase == TextFieldState::Phase::ended ? Dictionary()
                                                       : SFTextInputDataForSystemPayload({.state = state});
}

void SFRemoteTextInputClient::fieldChanged(const TextFieldState& state) {
    if (state.phase != TextFieldState::Phase::changed)
        later([this, state] {
            tell(state.phase == TextFieldState::Phase::begun ? textInputDidBeginHandler : textInputDidEndHandler, 0,
                 SFRemoteTextSessionInfo{state.documentTraits, state.text});
        });
    report(state);
}

void SFRemoteTextInputClient::report(const TextFieldState& state) {
    later([this, data = SFTextInputDataForSystemPayload({.state = state})] { tell(eventHandler, data); });
}
