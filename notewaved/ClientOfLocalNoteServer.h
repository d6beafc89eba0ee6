#pragma once

#include "notewaved/Configuration.h"
#include "notewaved/NoteRegistrar.h"
#include "notewaved/Post.h"
#include "platform/notices/NWDConnection.h"

// What the state dump shows of a client.
struct ClientState {
    std::optional<std::string> processName;
    int pid;
    std::vector<Registration> registrations;
    Array heldNames;     // token and name of each held message
    Array heldPayloads;  // their objects and user info: other programs' data, never to be shown in public
    bool broadcastingForbidden, registerAllForbidden;
};

// One connected program: its registrations, what its sandbox allows, and what is held for it while it is suspended.
// Lives on the configuration's target queue; owned by the server until it is invalid.
class ClientOfLocalNoteServer final : public NWDObject, public std::enable_shared_from_this<ClientOfLocalNoteServer> {
public:
    // Reaching either sends what is held, although the client is still suspended.
    static constexpr std::size_t heldCountMax = 500, heldSizeMax = 4 << 20;

    static std::shared_ptr<ClientOfLocalNoteServer> withClientConnection(std::shared_ptr<kondu::Connection> connection,
                                                                         notewaved_configuration& configuration);

    void start() override;
    void invalidate() override;

    void handlePost(const std::shared_ptr<Post>& post);
    void flushQueue();
    void barrier(Task left);
    ClientState state() const;

private:
    struct Held {
        std::uint64_t token;
        std::shared_ptr<Post> post;
    };

    ClientOfLocalNoteServer(const kondu::Peer& peer, notewaved_configuration& configuration);

    void handleClientMessage(Dictionary message);
    void broadcast(Dictionary message);
    void addRegistration(const Dictionary& message);
    void removeRegistrations(const Dictionary& message);

    void postNotification(const std::shared_ptr<Post>& post, std::uint64_t token, std::uint64_t options);
    void removeHeldLike(const Post& post, std::uint64_t token);
    void enqueuePost(const std::shared_ptr<Post>& post, std::uint64_t token);
    void send(const Dictionary& delivery);

    notewaved_configuration& configuration_;
    const int pid_;
    const bool sandboxed_, postingDenied_;
    std::optional<std::string> processName_;
    std::shared_ptr<NWDConnection> client_;  // nullptr once invalid
    Subscription transaction_;
    NoteRegistrar registrar_;
    std::vector<Held> queue_;
    std::size_t queueSize_ = 0;
    bool suspended_ = false, hadTooManyRegistrations_ = false;
};
