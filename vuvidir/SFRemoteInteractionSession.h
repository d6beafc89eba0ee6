#pragma once

#include "vuvidir/RemoteRequests.h"
#include "vuvidir/SFNearbyClient.h"
#include "vuvidir/nearby/SFDevice.h"

// Makes this program the keyboard of a device of the account. Needs kSFEntitlementRemoteInteraction. The field that has
// the focus there is told of at once. Each of its states comes as a remote text event, and then as a begin, a change or
// an end; while edits of this session are still on their way, a state comes without its text.
class SFRemoteInteractionSession final : public SFNearbyClient, private SFKonduInterface {
public:
    using InfoHandler = std::function<void(const SFRemoteTextSessionInfo&)>;

    std::optional<SFDevice> peerDevice;  // only its identifier counts; without one: kSFStatusParameter

    std::function<void(const Dictionary& data)> remoteTextEventHandler;
    InfoHandler textSessionDidBegin, textSessionDidChange;
    InfoHandler textSessionDidEnd;  // also when no field has the focus, and before the error handler
    // Once, and last: the peer or conveyd is gone, the peer is not proven, or it has not told of its field for 30 s.
    Completion errorHandler;

    void activateWithCompletion(Completion completion = {});  // conveyd has taken it; the peer is reached afterwards

    void sendPayload(const Dictionary& data);  // an edit

    // These arrive as keys.
    void clearText();
    void commitText();
    void deleteTextBackward();
    void insertText(std::string text);
    void setText(std::string text);

private:
    template <class... Arguments>
    void request(void (SFRemoteInteractionRequests::*method)(Arguments...), auto... arguments);
    bool isBehind(const TextFieldState& state);
    void tellInfo(const InfoHandler& handler, SFRemoteTextSessionInfo info);

    void remoteInteractionSessionRemoteTextEvent(Dictionary data) override;
    void remoteInteractionSessionTextSessionDidBegin(SFRemoteTextSessionInfo info) override;
    void remoteInteractionSessionTextSessionDidChange(SFRemoteTextSessionInfo info) override;
    void remoteInteractionSessionTextSessionDidEnd(SFRemoteTextSessionInfo info) override;
    void remoteInteractionSessionEnded(Error error) override;
    void interrupted() override;

    TextEditMark lastSent_;
    Uuid focus_;
    bool editsUnderWay_ = false;
    bool running_ = false;
};
