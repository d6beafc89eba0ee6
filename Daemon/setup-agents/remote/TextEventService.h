#pragma once

#include "Daemon/setup-agents/remote/KeyInjector.h"
#include "Daemon/setup-agents/remote/KeyboardPeers.h"
#include "Daemon/setup-agents/remote/SDSharedRemoteTextInputClient.h"
#include "vuvidir/SFBLEClient.h"
#include "vuvidir/SFService.h"

// The server role, for as long as it lives: accepted peers type into this device's focused field, and they alone hear
// what it holds. It advertises that it needs a keyboard while a field has the focus. Lives on the client service's
// queue; owned by the remote interaction agent.
class TextEventService final : private SDSharedRemoteTextInputDelegate, private SFNearbyDelegate {
public:
    TextEventService(std::shared_ptr<Queue> queue, const KeyboardPeers& peers);
    ~TextEventService() override;

    std::string description() const;

private:
    // A state says all, so a peer that is slow gets only the newest.
    struct Outbox {
        bool sending = false;
        std::optional<Dictionary> next;
    };

    bool accepts(const SFDevice& peer, SFProof proof) const { return proof != SFProof::none && peers_.accepts(peer); }
    void legacy_serverHandleEvent(const SFEventMessage& event);
    void legacy_serverHandleRequest(const SFRequestMessage& request);
    void sendRTIPayload(const Dictionary& data);
    void sendNext(std::uint64_t sessionID);
    void advertise(bool needsKeyboard);

    void handleEventWithData(const Dictionary& data) override;
    void nearbyDidDisconnectFromPeer(const Uuid&, const Error&) override {}  // the sessions end by themselves

    const KeyboardPeers& peers_;
    const std::shared_ptr<SDSharedRemoteTextInputClient> textClient_ = SDSharedRemoteTextInputClient::sharedClient();
    const std::shared_ptr<SFBLEClient> bleClient_ = SFBLEClient::sharedClient();
    KeyInjector keys_{*textClient_};
    SFService controlService_;
    std::map<std::uint64_t, Outbox> outboxes_;  // one for each session
    bool needsKeyboard_ = false;
    Timer silenceTimer_;
};
