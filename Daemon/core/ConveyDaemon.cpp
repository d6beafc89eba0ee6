/*
 * Assembles the daemon from its registry of rows and brings it up in stages. start() publishes the
 * local client access, opens the legacy endpoint, starts the first features and activates the
 * client service; when that is up, finishStart() starts the last features, opens the companion
 * endpoint and announces the daemon. Device messages are held back from the first stage until the
 * end of the last.
 */
#include "Daemon/core/ConveyDaemon.h"

#include "Daemon/core/ClientRequestsAccount.h"
#include "Daemon/core/ClientRequestsCore.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/qdn/QDNService.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Names.h"
#include "vuvidir/Queues.h"

namespace {

std::shared_ptr<const CoreRegistry> collectRows(const std::vector<AddRows>& features) {
    auto registry = std::make_shared<CoreRegistry>();
    addCoreRequestRows(*registry);
    addAccountRequestRows(*registry);
    addSuppressionRows(*registry);
    // The features' rows come after the core's own, in the order given; for diagnostic words that
    // order decides which row wins.
    for (const AddRows& addRows : features) addRows(*registry);
    return registry;
}

// The daemon as its own client, with the rights of its manifest.
class LocalDaemon final : public SFLocalDaemon {
public:
    LocalDaemon(std::shared_ptr<SDKonduServer> server, std::shared_ptr<LegacyEndpoint> legacyEndpoint)
        : server_(std::move(server)), legacyEndpoint_(std::move(legacyEndpoint)) {}

    std::shared_ptr<kondu::Target> attachToClientService() override { return server_->attachLocalClient(self_); }
    Send attachToLegacyEndpoint(Send toClient) override {
        return legacyEndpoint_->attachLocalClient({self_, std::move(toClient)});
    }

private:
    const std::shared_ptr<SDKonduServer> server_;
    const std::shared_ptr<LegacyEndpoint> legacyEndpoint_;
    const kondu::Peer self_ = kondu::LauncherLine::current()->self();
};

}  // namespace

ConveyDaemon::ConveyDaemon(const std::vector<AddRows>& features)
    : registry_(collectRows(features)),
      companionEndpoint_(registry_, SFMainQueue()),
      legacyEndpoint_(std::make_shared<LegacyEndpoint>(registry_->browser)),
      features_(SFMainQueue()) {}

ConveyDaemon::~ConveyDaemon() {
    companionEndpoint_.invalidate();
    legacyEndpoint_->invalidate();
    // There is no server if start() was never called.
    if (server_) server_->invalidate();
    features_.invalidate();
}

void ConveyDaemon::start() {
    SFMainQueue()->assertCurrent();
    CHECK(!server_);
    deliveryHold_ = QDNService::holdDelivery();
    // Both callbacks hold the daemon weakly: it owns the server that keeps them, so a strong
    // pointer would form a cycle and the destructor would not run.
    const auto stateOfDaemon = [weak = weak_from_this()](std::string_view what) {
        const auto self = weak.lock();
        return self ? self->state(what) : "";
    };
    const Task prefsChanged = weakly(this, [](ConveyDaemon& self) { self.features_.prefsChanged(); });
    server_ = std::make_shared<SDKonduServer>(registry_, SDKonduServer::Daemon{stateOfDaemon, prefsChanged});

    // What features may look up in the Program is put in place before the first of them starts.
    Program& program = Program::current();
    *program.shared<OperationWorkers>() = registry_->workers;
    program.publish<SFLocalDaemon>(std::make_shared<LocalDaemon>(server_, legacyEndpoint_));

    legacyEndpoint_->activate();
    SDStatusMonitor::sharedMonitor();
    features_.start(registry_->features, Phase::start);
    server_->activate(weakly(this, [](ConveyDaemon& self) { self.finishStart(); }));
}

void ConveyDaemon::finishStart() {
    features_.start(registry_->features, Phase::last);
    SDStatusMonitor::sharedMonitor()->announceMissedSignOut();
    companionEndpoint_.resume();  // not earlier, or a feature could miss a sign-out
    daemon_log.notice("Started");
    NotifyName(std::string(kSFDaemonStartedName)).post();
    deliveryHold_.cancel();
}

void ConveyDaemon::logState() {
    server_->stateDump({}, [](const std::string& text) { daemon_log.notice("%@", text); });
}

std::string ConveyDaemon::state(std::string_view what) const {
    // A word that selects one feature yields that feature's lines alone, without the endpoint and
    // status parts.
    if (selectsOneFeature(what)) return features_.state(what);
    return legacyEndpoint_->state() + SDStatusMonitor::sharedMonitor()->stateDescription() + features_.state(what);
}
