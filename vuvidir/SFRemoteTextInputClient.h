#pragma once

#include "platform/textinput/FieldService.h"
#include "platform/textinput/RemoteTextInputSystemSourceSession.h"
#include "vuvidir/SFNearbyClient.h"
#include "vuvidir/SFRemoteTextPayload.h"

// Joins text-input data to the text system of this device. At the keyboard's end its events are the edits that a
// local field makes through `sourceSession`, and it takes the far field's states. At the field's end, which is
// conveyd's, its events are the states of whichever field has the focus, and it takes edits.
class SFRemoteTextInputClient final : public SFNearbyClient {
public:
    enum class End { keyboard, field };
    using InputHandler = std::function<void(std::uint64_t flags, const SFRemoteTextSessionInfo&)>;

    explicit SFRemoteTextInputClient(End end = End::keyboard) : end_(end) {}

    std::function<void(const Dictionary& data)> eventHandler;
    InputHandler textInputDidBeginHandler, textInputDidEndHandler;  // at the field's end, before the event

    void activate();
    void handleTextInputData(const Dictionary& data);  // what is no payload for this end changes nothing

    // At the keyboard's end, from the activation on. It may outlive the client, and then leads nowhere.
    std::shared_ptr<RemoteTextInputSystemSourceSession> sourceSession() const { return sourceSession_; }

    // At the field's end
    void handleUsername(std::string username, std::string password);  // a secure field gets the password
    Dictionary currentPayload() const;                                // empty while no field has the focus
    textinput::FieldService* fields() const { return fields_.get(); }

private:
    void fieldChanged(const TextFieldState& state);
    void report(const TextFieldState& state);
    void stopped() override;

    const End end_;
    std::shared_ptr<RemoteTextInputSystemSourceSession> sourceSession_;
    std::unique_ptr<textinput::FieldService> fields_;
};
