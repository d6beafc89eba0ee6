#include "Daemon/core/streams/SDServiceManager.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/core/streams/SDStreamManager.h"
#include "platform/queues/Program.h"
#include "platform/values/RecordFields.h"

namespace {

// One client's side of the SDStreamManager. Lives on the main queue.
class SDServiceManager final : public SFCompanionServiceManagerProtocol {
public:
    SDServiceManager(std::shared_ptr<SDStreamManager> streams, StreamOwner owner)
        : streams_(std::move(streams)), owner_(std::make_shared<StreamOwner>(std::move(owner))) {}

    void offerService(std::string name, std::shared_ptr<SFCompanionServiceClient> client,
                      kondu::Reply<Dictionary, Error> reply) override {
        const auto ticket = streams_->offer(owner_, name, std::move(client));
        ticket ? reply(recordFields::encode(*ticket), {}) : reply.fail(ticket.error());
    }
    void withdrawService(std::string name) override { streams_->withdraw(owner_, name); }
    void openStream(Dictionary ticket, std::shared_ptr<SFCompanionStreamEnd> clientsEnd,
                    SFCompanionStreamReply reply) override {
        streams_->open(owner_, recordFields::decode<SFCompanionTicket>(ticket), std::move(clientsEnd),
                       std::move(reply));
    }

    void stop() { streams_->ownerHasGone(owner_); }

private:
    const std::shared_ptr<SDStreamManager> streams_;
    const SDStreamManager::Owner owner_;
};

Result<CompanionRow::Object> makeServiceManager(const CompanionRow::Request& request) {
    const auto manager =
        std::make_shared<SDServiceManager>(Program::current().shared<SDStreamManager>(),
                                           StreamOwner{sd_connectionBundleID(request.client), request.client.process});
    return CompanionRow::Object{kondu::targetOf<SFCompanionServiceManagerProtocol>(manager),
                                [manager] { manager->stop(); }};
}

}  // namespace

void addCompanionStreamRows(CoreRegistry& registry) {
    registry.companionObjects.push_back({CompanionRow::Kind::serviceManager, makeServiceManager});
}
