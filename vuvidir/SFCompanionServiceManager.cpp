/*
 * Connects an app to the daemon's service manager and builds a stream object for each stream,
 * whichever side opens it. The first offer or opening asks the daemon for its manager, and later
 * calls use the same proxy until an interruption clears it. A stream pairs two ends: the daemon's,
 * which it writes to, and its own, which the daemon calls. The manager holds streams weakly, so
 * the app's references decide how long they live.
 */
#include "vuvidir/SFCompanionServiceManager.h"

#include "vuvidir/Errors.h"

class SFCompanionServiceManager::ServiceClient final : public SFCompanionServiceClient {
public:
    using Handler = std::function<void(std::shared_ptr<SFCompanionStreamEnd>, SFCompanionStreamReply)>;

    explicit ServiceClient(Handler handler) : handler_(std::move(handler)) {}
    void streamOpened(std::shared_ptr<SFCompanionStreamEnd> daemonsEnd, SFCompanionStreamReply reply) override {
        handler_(std::move(daemonsEnd), std::move(reply));
    }

private:
    const Handler handler_;
};

SFCompanionServiceManager::SFCompanionServiceManager(std::shared_ptr<Queue> queue)
    : connection_(kondu::Connection::toService(std::string(kSFCompanionServiceName), std::move(queue))) {
    connection_->interrupted = lifetime_.guard([this] { interrupted(); });
    connection_->resume();
}

SFCompanionServiceManager::~SFCompanionServiceManager() { connection_->invalidate(); }

// Calls wait, in order, until the daemon has handed its manager out.
void SFCompanionServiceManager::connect() {
    if (manager_) return;
    // Until the reply comes, manager_ is a proxy that only collects calls: an offer and an opening
    // made at once both land in `waiting`, then are sent in that order or fail with the daemon's
    // error.
    const auto waiting = std::make_shared<std::vector<kondu::Call>>();
    manager_ = kondu::makeProxy<SFCompanionServiceManagerProtocol>(
        kondu::makeTarget([waiting](kondu::Call call) { waiting->push_back(std::move(call)); }));
    connection_->remote<SFCompanionProtocol>()->createServiceManagerWithReply(
        lifetime_.guard([this, waiting](const std::shared_ptr<kondu::Target>& manager, const Error& error) {
            manager_ = kondu::makeProxy<SFCompanionServiceManagerProtocol>(manager);
            for (kondu::Call& call : *waiting) manager ? manager->receive(std::move(call)) : call.reply.fail(error);
        }));
}

void SFCompanionServiceManager::offerService(std::string name, std::function<void(StreamRef)> opened,
                                             std::function<void(Result<Dictionary>)> completion) {
    connect();
    const auto client = std::make_shared<ServiceClient>(lifetime_.guard(
        [this, opened](std::shared_ptr<SFCompanionStreamEnd> daemonsEnd, const SFCompanionStreamReply& reply) {
            const StreamRef stream = makeStream();
            // The daemon's end is in place before `opened` runs, so the app can write at once. If
            // `opened` keeps no reference, the stream is destroyed afterwards and so cut.
            stream->daemonsEnd_ = std::move(daemonsEnd);
            reply(stream->makeClientsEnd(), {});
            opened(stream);
        }));
    manager_->offerService(std::move(name), client, lifetime_.guard([completion](Dictionary ticket, Error error) {
        error ? completion(std::move(error)) : completion(std::move(ticket));
    }));
}

void SFCompanionServiceManager::withdrawService(std::string name) {
    // Without a manager nothing is on offer, so there is no need to connect.
    if (manager_) manager_->withdrawService(std::move(name));
}

void SFCompanionServiceManager::openStream(Dictionary ticket, std::function<void(Result<StreamRef>)> completion) {
    connect();
    const StreamRef stream = makeStream();
    manager_->openStream(
        std::move(ticket), stream->makeClientsEnd(),
        lifetime_.guard([stream, completion](std::shared_ptr<SFCompanionStreamEnd> daemonsEnd, Error error) {
            stream->daemonsEnd_ = std::move(daemonsEnd);
            error ? completion(std::move(error)) : completion(stream);
        }));
}

SFCompanionServiceManager::StreamRef SFCompanionServiceManager::makeStream() {
    std::erase_if(streams_, [](const auto& stream) { return stream.expired(); });
    const auto stream = std::make_shared<SFCompanionStream>();
    streams_.push_back(stream);
    return stream;
}

void SFCompanionServiceManager::interrupted() {
    manager_ = nullptr;
    // Guarded beforehand, since a stream's closed handler may destroy this manager; the owner's
    // handler is then not run.
    const Task tellOwner = lifetime_.guard([handler = interruptionHandler] {
        if (handler) handler();
    });
    // Emptying the list first keeps streams that a handler opens anew out of this loop.
    for (const auto& each : std::exchange(streams_, {}))
        if (const auto stream = each.lock()) stream->end(SFStatusError(kSFStatusNoConnection));
    tellOwner();
}
