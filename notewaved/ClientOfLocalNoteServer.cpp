#include "notewaved/ClientOfLocalNoteServer.h"

#include "notewaved/NWDServer.h"
#include "notewaved/Notewaved.h"
#include "notewaved/Probes.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/log/Log.h"

namespace {

constexpr Log diagnostic_log{"diagnostic"};
constexpr std::string_view postOperation = "notification-post";

}  // namespace

ClientOfLocalNoteServer::ClientOfLocalNoteServer(const kondu::Peer& peer, notewaved_configuration& configuration)
    : configuration_(configuration),
      pid_(peer.process),
      sandboxed_(peer.sandboxed),
      postingDenied_(peer.sandboxed && peer.isDenied(postOperation)) {
    const auto line = kondu::LauncherLine::current();
    if (peer.number != line->self().number) transaction_ = line->beginTransaction();
}

std::shared_ptr<ClientOfLocalNoteServer> ClientOfLocalNoteServer::withClientConnection(
    std::shared_ptr<kondu::Connection> connection, notewaved_configuration& configuration) {
    using Self = ClientOfLocalNoteServer;
    const std::shared_ptr<Self> client(new Self(connection->peer(), configuration));
    const auto wrapper = client->client_ =
        NWDConnection::withPeerConnection(std::move(connection), configuration.targetQueue);
    wrapper->addInvalidationHandler(weakly(client.get(), [](Self& self) { self.invalidate(); }));
    wrapper->addTerminationImminentHandler([&configuration] { exitAfterFlushing(configuration); });
    wrapper->setHandleMessage(weakly(client.get(), [](Self& self, Dictionary message, std::int64_t) {
        self.handleClientMessage(std::move(message));
    }));
    probes::clientCreated(client->pid_);
    return client;
}

void ClientOfLocalNoteServer::start() {
    configuration_.targetQueue->assertCurrent();
    if (client_) client_->start();
}

void ClientOfLocalNoteServer::invalidate() {
    configuration_.targetQueue->assertCurrent();
    if (!client_) return;
    const auto self = shared_from_this();  // a handler takes it out of the server's list
    probes::clientInvalidated(pid_);
    std::exchange(client_, nullptr)->invalidate();
    runInvalidationHandlers();
    transaction_.cancel();
}

void ClientOfLocalNoteServer::barrier(Task left) {
    if (const auto connection = client_ ? client_->konduConnection() : nullptr)
        connection->barrier(std::move(left));
    else
        configuration_.targetQueue->async(std::move(left));
}

ClientState ClientOfLocalNoteServer::state() const {
    configuration_.targetQueue->assertCurrent();
    ClientState state{processName_, pid_, registrar_.all(), {}, {}, postingDenied_, sandboxed_};
    for (const auto& [token, post] : queue_) {
        state.heldNames.push_back(Dictionary{{note::key::token, token}, {note::key::name, post->name}});
        state.heldPayloads.push_back(
            Dictionary{{note::key::object, post->object}, {note::key::userInfo, post->userInfo()}});
    }
    return state;
}

// What the client says

void ClientOfLocalNoteServer::handleClientMessage(Dictionary message) {
    probes::notificationReceived(pid_, message);
    if (unsignedIn(message.at(note::key::version)) != note::version) return;

    const std::string method = message.get(note::key::method, "");
    if (method == note::method::post) {
        broadcast(std::move(message));
    } else if (method == note::method::add) {
        addRegistration(message);
    } else if (method == note::method::remove) {
        removeRegistrations(message);
    } else if (method == note::method::suspend) {
        suspended_ = true;
        probes::clientSuspended(pid_);
    } else if (method == note::method::unsuspend) {
        suspended_ = false;
        probes::clientUnsuspended(pid_);
        flushQueue();
    }
}

void ClientOfLocalNoteServer::broadcast(Dictionary message) {
    if (postingDenied_ && message.contains(note::key::userInfo)) return;
    const auto clients = configuration_.server->allClients();
    probes::notificationSentToAllClients(pid_, clients.size(), message);
    if (const auto post = Post::from(std::move(message)))
        for (const auto& client : clients) client->handlePost(post);
}

void ClientOfLocalNoteServer::addRegistration(const Dictionary& message) {
    if (!processName_) processName_ = message.at(note::key::processName).to<std::string>();

    Registration registration{message.get(note::key::name, std::string(note::anyName)),
                              message.get(note::key::object, std::string(note::anyObject)),
                              unsignedIn(message.at(note::key::token)), unsignedIn(message.at(note::key::options))};
    if (sandboxed_ && registration.name == note::anyName && registration.object == note::anyObject) return;
    diagnostic_log.notice("register name: %{public}@ object: %{public}@ token: %llx pid: %d", registration.name,
                          registration.object, registration.token, pid_);
    if (!registrar_.add(std::move(registration)) && !std::exchange(hadTooManyRegistrations_, true))
        diagnostic_log.error("Process %d has too many registrations: further ones are ignored", pid_);
}

void ClientOfLocalNoteServer::removeRegistrations(const Dictionary& message) {
    const Array* tokens = message.find<Array>(note::key::tokens);
    if (!tokens) return;
    for (const Value& element : *tokens) {
        const std::uint64_t token = unsignedIn(element);
        diagnostic_log.notice("unregister token: %llx pid: %d", token, pid_);
        registrar_.remove(token);
    }
}

// What the client is told

void ClientOfLocalNoteServer::handlePost(const std::shared_ptr<Post>& post) {
    configuration_.targetQueue->assertCurrent();
    for (const Registration* registration : registrar_.matches(post->name, post->object))
        postNotification(post, registration->token, registration->options);
}

void ClientOfLocalNoteServer::postNotification(const std::shared_ptr<Post>& post, std::uint64_t token,
                                               std::uint64_t options) {
    namespace option = note::registrationOption;
    if (post->immediate || (options & option::immediate) || !suspended_) {
        flushQueue();
        send(post->deliveryTo(token));
    } else if (options == option::hold) {
        probes::notificationHeld(pid_, post->deliveryTo(token));
        enqueuePost(post, token);
    } else if (options == option::drop) {
        probes::notificationDropped(pid_, post->deliveryTo(token));
    } else if (options & option::coalesce) {
        removeHeldLike(*post, token);
        probes::notificationCoalesced(pid_, post->deliveryTo(token));
        enqueuePost(post, token);
    }
}

void ClientOfLocalNoteServer::removeHeldLike(const Post& post, std::uint64_t token) {
    std::erase_if(queue_, [&](const Held& held) {
        const bool alike = held.token == token && held.post->name == post.name && held.post->object == post.object;
        if (alike) queueSize_ -= held.post->size();
        return alike;
    });
}

void ClientOfLocalNoteServer::enqueuePost(const std::shared_ptr<Post>& post, std::uint64_t token) {
    queue_.push_back({token, post});
    queueSize_ += post->size();
    if (queue_.size() < heldCountMax && queueSize_ < heldSizeMax) return;
    probes::queueFlushed(pid_);
    flushQueue();
}

void ClientOfLocalNoteServer::flushQueue() {
    queueSize_ = 0;
    for (const auto& [token, post] : std::exchange(queue_, {})) send(post->deliveryTo(token));
}

// A failure needs no care here: the connection reports its end later, as an event.
void ClientOfLocalNoteServer::send(const Dictionary& delivery) {
    if (!client_) return;
    probes::notificationSent(pid_, delivery);
    client_->sendMessage(delivery);
}
