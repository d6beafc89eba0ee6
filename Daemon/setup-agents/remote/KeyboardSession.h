#pragma once

#include "platform/queues/Timer.h"
#include "vuvidir/RemoteRequests.h"
#include "vuvidir/SFSession.h"

// conveyd's half of a client's SFRemoteInteractionSession: a session with the control service of its peer. Nothing
// leaves before that is proven. Lives on the client service's queue; owned by the client's connection.
class KeyboardSession {
public:
    KeyboardSession(std::shared_ptr<Queue> queue, std::optional<SFDevice> peer,
                    std::shared_ptr<SFKonduInterface> client);

    const std::optional<SFDevice> peerDevice;

    // These come after the client was told.
    std::function<void(const Dictionary& data)> remoteTextEventHandler;
    std::function<void(const SFRemoteTextSessionInfo&)> textSessionDidBegin;

    void activate();

    // kSFStatusParameter for what is no edit, kSFStatusNoConnection once the peer is lost.
    Error sendPayload(const Dictionary& data);
    Error sendKeys(TextOperation operation, std::string text = {});

private:
    Error send(Dictionary headerFields);
    void opened(const Error& error);
    void received(const SFEventMessage& event);
    void end(const Error& error);

    const std::shared_ptr<SFKonduInterface> client_;
    SFSession session_;
    std::vector<Dictionary> unsent_;  // until it is proven
    std::optional<Uuid> focus_;
    Timer answerTimer_;
};
