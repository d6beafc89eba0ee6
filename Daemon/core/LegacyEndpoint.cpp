#include "Daemon/core/LegacyEndpoint.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/core/LegacyBrowser.h"
#include "Daemon/core/LegacyOperation.h"
#include "platform/kondu/Holdings.h"
#include "platform/kondu/Listener.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "vuvidir/LegacyMessages.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Names.h"
#include "vuvidir/Queues.h"

namespace {
constexpr kondu::Holdings::Kind legacyMemory{"memory of the legacy endpoint", 32 << 20};
}

void LegacyEndpoint::Client::setContext(std::shared_ptr<LegacyContext> next) {
    holdings = {};
    memory = {};
    if (const auto previous = std::exchange(context, std::move(next))) previous->invalidate();
}

LegacyEndpoint::LegacyEndpoint(BrowserWorker::Factory browserFactory)
    : queue_(SFMainQueue()), browserFactory_(std::move(browserFactory)) {}

void LegacyEndpoint::activate() {
    queue_->assertCurrent();
    listener_ = kondu::Listener::named(std::string(kSFLegacyServiceName), queue_);
    listener_->accepted =
        weakly(this, [](LegacyEndpoint& self, const auto& connection) { self.handleNewConnection(connection); });
    listener_->resume();
}

void LegacyEndpoint::invalidate() {
    listener_.reset();
    while (!clients_.empty()) removeClient(clients_.begin()->first);
}

std::string LegacyEndpoint::state() const {
    queue_->assertCurrent();
    return formatText("Legacy clients: %d\n", clients_.size());
}

void LegacyEndpoint::handleNewConnection(const std::shared_ptr<kondu::Connection>& connection) {
    const ClientNumber number = ++lastClient_;
    // A client that would miss a message is dropped, so that it does not wait for ever.
    const auto send = [connection](const Dictionary& message) {
        if (const Error error = connection->send(message)) {
            daemon_log.info("Could not send to a legacy client: %@", error);
            connection->invalidate();
        }
    };
    clients_[number].peer = {connection->peer(), send};
    connection->message = weakly(this, [number](LegacyEndpoint& self, const kondu::Message& message) {
        self.handleMessage(number, message.body);
    });
    connection->invalidated = weakly(this, [number](LegacyEndpoint& self) { self.removeClient(number); });
    connection->resume();
}

SFLocalDaemon::Send LegacyEndpoint::attachLocalClient(LegacyPeer peer) {
    const ClientNumber number = ++lastClient_;
    queue_->async(weakly(this, [number, peer](LegacyEndpoint& self) { self.clients_[number].peer = peer; }));

    const Task remove = weakly(this, [number](LegacyEndpoint& self) { self.removeClient(number); });
    const auto presence = std::make_shared<Subscription>([queue = queue_, remove] { queue->async(remove); });
    return weakly(this, [number, presence](LegacyEndpoint& endpoint, Dictionary message) {
        endpoint.queue_->async(weakly(&endpoint, [number, message = std::move(message)](LegacyEndpoint& self) {
            self.handleMessage(number, message);
        }));
    });
}

void LegacyEndpoint::removeClient(ClientNumber number) {
    if (const auto entry = clients_.extract(number)) entry.mapped().setContext(nullptr);
}

void LegacyEndpoint::handleMessage(ClientNumber number, const Dictionary& message) {
    const auto client = clients_.find(number);
    if (client == clients_.end()) return;
    const std::string object = message.get(legacy::objectKey, "");
    if (object == legacy::operationObject)
        handleOperationMessage(message, client->second);
    else if (object == legacy::browserObject)
        handleBrowserMessage(message, client->second);
    else
        daemon_log.error("handleNewConnection unknown object %@", object);

    Client& sender = client->second;
    if (!sender.context) return;
    sender.holdings.count(message);
    sender.memory = {};
    sender.memory = queue_->program.shared<kondu::Holdings>()->take(sender.peer.identity.process, legacyMemory,
                                                                    sender.holdings.size());
    if (sender.memory) return;
    daemon_log.error("%{public}@ makes the daemon hold too much", clientName(sender.peer.identity));
    sender.context->reportError(posix::noMemory);
    sender.setContext(nullptr);
}

void LegacyEndpoint::handleOperationMessage(const Dictionary& message, Client& client) {
    const auto* function = message.find<std::string>(legacy::functionKey);
    if (!function) return daemon_log.error("handleOperationMessage functionName is NULL");
    if (*function == legacy::create) return createOperation(message, client);
    const auto operation = std::dynamic_pointer_cast<LegacyOperation>(client.context);
    if (!operation) return daemon_log.error("handleOperationMessage the connection has no operation");
    operation->handle(*function, message);
}

void LegacyEndpoint::handleBrowserMessage(const Dictionary& message, Client& client) {
    const auto* function = message.find<std::string>(legacy::functionKey);
    if (!function) return daemon_log.error("handleBrowserMessage functionName is NULL");
    if (*function == legacy::create) return createBrowser(message, client);
    const auto browser = std::dynamic_pointer_cast<LegacyBrowser>(client.context);
    if (!browser) return daemon_log.error("handleBrowserMessage the connection has no browser");
    browser->handle(*function, message);
}

void LegacyEndpoint::createOperation(const Dictionary& message, Client& client) {
    if (const auto* name = message.find<std::string>(legacy::operationKey)) {
        if (auto receiver = takeAnnounced(*name))
            return client.setContext(LegacyOperation::make(client.peer, std::move(receiver)));
        // The sender may have gone since the announcement.
        daemon_log.error("kSharingOperationCreate operation is NULL");
        const Dictionary results{{kSFOperationErrorKey, archive(posixError(posix::invalidArgument))}};
        return client.peer.send(legacy::eventMessage(kSFOperationEventErrorOccurred, results));
    }
    const auto* kind = message.find<std::string>(legacy::kindKey);
    if (!kind) return daemon_log.error("kSharingOperationCreate kind is NULL");
    client.setContext(LegacyOperation::make(client.peer, std::make_shared<SDNetworkOperation>(*kind)));
}

void LegacyEndpoint::createBrowser(const Dictionary& message, Client& client) {
    const auto* kind = message.find<std::string>(legacy::kindKey);
    if (!kind) return daemon_log.error("kSharingBrowserCreate kind is NULL");
    SFNodeRef rootNode = unarchiveNode(message.at(legacy::nodeKey));
    if (!rootNode) return daemon_log.error("kSharingBrowserCreate node is NULL");
    client.setContext(LegacyBrowser::make(client.peer, *kind, std::move(rootNode), browserFactory_));
}

std::shared_ptr<SDNetworkOperation> LegacyEndpoint::takeAnnounced(const std::string& name) {
    for (const auto& [number, client] : clients_)
        if (const auto listener = std::dynamic_pointer_cast<LegacyOperation>(client.context))
            if (auto receiver = listener->takeAnnounced(name)) return receiver;
    return nullptr;
}
