#pragma once

#include "platform/keystore/RemoteSession.h"
#include "platform/queues/Program.h"

namespace vkx {

// The key store of a device that has none in its kernel: bags with their lock state, signing keys and remote sessions.
// Every other selector is unsupported. Calls from any thread are served one by one on a queue of its own. Owned by
// its program's registry; sessions, tokens and created bags end with that program.
class SoftKeyStore final : public drivex::Service {
public:
    static constexpr std::size_t sessionsMax = 32;

    explicit SoftKeyStore(Program& program);

    Status call(drivex::Call& call) override;

private:
    class Request;

    Result<void> serve(Request& request);

    Result<void> createBag(Request& request);
    Result<void> unloadBag(Request& request);
    Result<void> getLockState(Request& request);
    Result<void> lockBag(Request& request);
    Result<void> createSigningKey(Request& request);
    Result<void> signSigningKey(Request& request);
    Result<void> openSession(Request& request);
    Result<void> getPeerState(Request& request);
    Result<void> dropPeer(Request& request);

    Result<KeyBag*> bagAt(const Request& request, std::size_t scalarIndex);
    Result<RemoteSession*> sessionOf(const Request& request);

    Random& random_;
    const std::shared_ptr<Queue> queue_;
    const CredentialContexts contexts_;
    std::map<KeyBagHandle, std::unique_ptr<KeyBag>> bags_;
    std::map<SessionHandle, RemoteSession> sessions_;
    KeyBagHandle lastBag_ = deviceKeyBag;  // no handle is used twice
    SessionHandle lastSession_ = 0;
};

}  // namespace vkx
