#include "Daemon/core/SDNetworkOperation.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

struct SDNetworkOperation::StatusCount {
    int workers = 0;
};

namespace {

Subscription beginTransaction() {
    const auto line = Program::current().find<kondu::LauncherLine>();
    return line ? line->beginTransaction() : Subscription();
}

}  // namespace

int gStatusOperationCount() {
    Program::current().mainQueue->assertCurrent();
    return Program::current().shared<SDNetworkOperation::StatusCount>()->workers;
}

SDNetworkOperation::SDNetworkOperation(std::string_view kind)
    : kind(kind),
      queue_(Program::current().mainQueue),
      factories_(Program::current().shared<OperationWorkers>()),
      statusCount_(Program::current().shared<StatusCount>()),
      transaction_(beginTransaction()) {}

SDNetworkOperation::~SDNetworkOperation() { invalidate(); }

std::shared_ptr<SDNetworkOperation> SDNetworkOperation::receiverForNewConnection(const Dictionary& results) {
    if (!results.contains(kSFOperationHTTPServerConnectionKey)) return nullptr;
    auto receiver = std::make_shared<SDNetworkOperation>(kSFOperationKindReceiver);
    receiver->objectKey = Device::current().random.uuid().text();
    receiver->setProperty(receiver->objectKey, kSFOperationSessionIDKey);
    for (const auto key : {kSFOperationHTTPServerConnectionKey, kSFOperationContactsOnlyKey})
        receiver->setProperty(results.at(key), key);
    return receiver;
}

void SDNetworkOperation::setProperty(Value value, std::string_view key) {
    queue_->assertCurrent();
    if (key == kSFOperationKindKey) return;
    const auto self = shared_from_this();
    if (const auto settings = std::dynamic_pointer_cast<SettingsWorker>(worker_)) settings->setProperty(value, key);
    if (value.isNull())
        properties_.erase(key);
    else
        properties_[key] = std::move(value);
}

Value SDNetworkOperation::copyPropertyForKey(std::string_view key) const {
    queue_->assertCurrent();
    return key == kSFOperationKindKey ? Value(kind) : properties_.at(key);
}

void SDNetworkOperation::resume() {
    queue_->assertCurrent();
    const auto self = shared_from_this();
    const OperationWorkers& factories = *factories_;
    if (kind == kSFOperationKindSender && factories.sender) return resumeSender();
    if (kind == kSFOperationKindReceiver && factories.receiver) return resumeReceiver();

    invalidate();
    if (kind == kSFOperationKindListener && factories.listener) return resumeListener();
    if (kind == kSFOperationKindController && factories.controller) return resumeSettings(factories.controller);
    if (kind == kSFOperationKindInformation && factories.information) return resumeSettings(factories.information);
    if (kind == kSFOperationKindStatus && factories.status) return resumeStatus();
    if (kind == kSFOperationKindLogger && factories.logger) return resumeLogger();
    if (kind == kSFOperationKindResolver && factories.resolver) return resumeNodeWorker(factories.resolver);
    if (kind == kSFOperationKindEjecter && factories.ejecter) return resumeNodeWorker(factories.ejecter);
    notifyClientWithPosixError(posix::invalidArgument);
}

void SDNetworkOperation::invalidate() {
    const auto worker = std::exchange(worker_, nullptr);
    if (!worker) return;
    connectionScheduled_ = false;
    if (kind == kSFOperationKindStatus) --statusCount_->workers;
    worker->setDelegate(nullptr);
    worker->stop();
}

std::string SDNetworkOperation::description() const {
    const auto server = std::dynamic_pointer_cast<ListenerWorker>(worker_);
    return server ? server->description() + "\n" : "";
}

void SDNetworkOperation::resumeSender() {
    if (const auto session = std::static_pointer_cast<SenderWorker>(worker_)) {
        if (!session->send()) notifyClientWithPosixError(posix::already);
        return;
    }

    Dictionary sandboxExtensions = properties_.get(kSFOperationItemsKey, Dictionary{});
    auto items = sandboxExtensions.at(kSFOperationItemsKey).to<Array>();
    const auto person = properties_.at(kSFOperationNodeKey).object<SFNode>();
    if (!items || !person) return notifyClientWithPosixError(posix::invalidArgument);
    sandboxExtensions.erase(kSFOperationItemsKey);

    const auto session = factories_->sender(*person, std::move(*items), std::move(sandboxExtensions));
    for (const auto key : {kSFOperationFileIconKey, kSFOperationSessionIDKey, kSFOperationSmallFileIconKey,
                           kSFOperationItemsDescriptionKey, kSFOperationAnnouncedBytesKey})
        session->setProperty(properties_.at(key), key);
    session->clientBundleID = properties_.get(kSFOperationBundleIDKey, "");
    if (connection) {
        session->client = *connection;
        if (session->clientBundleID.empty()) session->clientBundleID = SDBundleIdentifierForConnection(*connection);
    }
    adopt(session);
    session->start();
}

void SDNetworkOperation::resumeListener() {
    const auto server = factories_->listener();
    if (connection) {
        server->clientPid = connection->process;
        server->clientBundleID = SDBundleIdentifierForConnection(*connection);
    }
    adopt(server);
    server->start();
}

void SDNetworkOperation::resumeReceiver() {
    const auto receiver = std::static_pointer_cast<ReceiverWorker>(worker_);
    if (!receiver)
        buildReceiver();
    else if (!std::exchange(connectionScheduled_, true))
        receiver->schedule();
    else
        acceptTransfer(*receiver);
}

void SDNetworkOperation::buildReceiver() {
    const Value serverConnection = properties_.at(kSFOperationHTTPServerConnectionKey);
    if (serverConnection.isNull()) return flicket_log.error("SDNetworkOperation::resume HTTPServerConnection is NULL");
    const auto receiver = factories_->receiver(serverConnection);
    if (!receiver) return flicket_log.error("SDNetworkOperation::resume HTTPServerConnection is invalid");

    receiver->setContactsOnly(properties_.get(kSFOperationContactsOnlyKey, 0) != 0);
    receiver->setSessionID(properties_.get(kSFOperationSessionIDKey, ""));
    receiver->clientBundleID = properties_.get(kSFOperationBundleIDKey, "");
    adopt(receiver);
    receiver->start();
}

void SDNetworkOperation::acceptTransfer(ReceiverWorker& receiver) {
    if (const auto* url = properties_.find<std::string>(kSFOperationDestinationURLKey)) receiver.setDestination(*url);
    receiver.setShouldExtractImagesFromStirpics(properties_.get(kSFOperationExtractStirpicImagesKey, 0) != 0);
    receiver.setReplyData(properties_.at(kSFOperationReceiverUserReplyDataKey).to<Bytes>());
    if (!receiver.accept()) notifyClientWithPosixError(posix::notPermitted);
}

void SDNetworkOperation::resumeSettings(const OperationWorkers::Factory<SettingsWorker>& factory) {
    const auto worker = factory();
    adopt(worker);
    worker->start();
}

void SDNetworkOperation::resumeStatus() {
    ++statusCount_->workers;
    const auto status = factories_->status();
    adopt(status);
    status->start();
}

void SDNetworkOperation::resumeLogger() {
    factories_->logger()->logActivityType(properties_.at(kSFOperationProtocolKey).to<std::string>(),
                                          properties_.at(kSFOperationSessionIDKey).to<std::string>());
}

void SDNetworkOperation::resumeNodeWorker(const OperationWorkers::Factory<NodeWorker, SFNodeRef>& factory) {
    const auto node = properties_.at(kSFOperationNodeKey).object<SFNode>();
    if (!node) return notifyClientWithPosixError(posix::invalidArgument);

    const auto worker = factory(node);
    worker->protocol = properties_.get(kSFOperationProtocolKey, "");
    worker->flags = properties_.at(kSFOperationFlagsKey).to<std::int64_t>();
    adopt(worker);
    if (const int status = worker->start()) notifyClientWithError({std::string(SFNodeErrorDomain), status});
}

void SDNetworkOperation::adopt(std::shared_ptr<OperationWorker> worker) {
    worker_ = std::move(worker);
    worker_->setDelegate(weakly(this, [](SDNetworkOperation& self, SFOperationEvent event, const Dictionary& results) {
        self.notifyClient(event, results);
    }));
}

// The delegate gets a copy, since the results may be a table of the worker that it is about to stop.
void SDNetworkOperation::notifyClient(SFOperationEvent event, const Dictionary& results) {
    if (const auto receiver = delegate.lock()) receiver->networkOperation(*this, event, Dictionary(results));
}

void SDNetworkOperation::notifyClientWithError(Error error) {
    queue_->async(weakly(this, [error = std::move(error)](SDNetworkOperation& self) {
        self.notifyClient(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(error)}});
    }));
}

void SDNetworkOperation::notifyClientWithPosixError(posix::Code code) { notifyClientWithError(posixError(code)); }
