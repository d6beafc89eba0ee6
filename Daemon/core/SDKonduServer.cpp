#include "Daemon/core/SDKonduServer.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/status/Preferences.h"
#include "platform/kondu/Listener.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Names.h"
#include "vuvidir/Queues.h"

namespace {

constexpr Log gLogCategory_SDKonduServer{"SDKonduServer"};

}  // namespace

SDKonduServer::SDKonduServer(std::shared_ptr<const CoreRegistry> rows, Daemon daemon)
    : registry(std::move(rows)),
      dispatchQueue(booleanValueForPreference("highPriorityQueue", false) ? SFHighPriorityQueue() : SFMainQueue()),
      assertions(registry->assertions),
      daemon_(std::move(daemon)),
      agents_(dispatchQueue) {}

void SDKonduServer::activate(Task activated) {
    dispatchQueue->async(weakly(this, [activated = std::move(activated)](SDKonduServer& self) {
        self.onqueue_activate();
        SFMainQueue()->async(activated);
    }));
}

void SDKonduServer::onqueue_activate() {
    listener_ = kondu::Listener::named(std::string(kSFClientServiceName), dispatchQueue);
    listener_->accepted = weakly(this, [](SDKonduServer& self, const auto& connection) { self.accept(connection); });
    listener_->resume();
    const Task changed = weakly(this, [](SDKonduServer& self) { self.prefsChanged(); });
    prefsObserver_ = NotifyName(std::string(prefsChangedName)).observe(dispatchQueue, changed);
    agents_.start(registry->features, Phase::serverAgent);
    for (auto& [number, call] : std::exchange(earlyCalls_, {})) receive(number, std::move(call));
}

void SDKonduServer::invalidate() {
    prefsObserver_.cancel();
    listener_.reset();
    clients_.clear();
    earlyCalls_.clear();
    agents_.invalidate();
}

void SDKonduServer::accept(const std::shared_ptr<kondu::Connection>& connection) {
    const ClientNumber number = ++lastClient_;
    addClient(number, connection->peer());
    connection->exportTarget(kondu::makeTarget(
        weakly(this, [number](SDKonduServer& self, kondu::Call call) { self.receive(number, std::move(call)); })));
    connection->invalidated = weakly(this, [number](SDKonduServer& self) { self.clients_.erase(number); });
    connection->resume();
}

std::shared_ptr<kondu::Target> SDKonduServer::attachLocalClient(kondu::Peer peer) {
    const ClientNumber number = ++lastClient_;
    dispatchQueue->async(weakly(this, [number, peer](SDKonduServer& self) {
        self.addClient(number, peer);
        self.localClients_.insert(number);
    }));

    const Task remove = weakly(this, [number](SDKonduServer& self) {
        self.clients_.erase(number);
        self.localClients_.erase(number);
    });
    const auto presence = std::make_shared<Subscription>([queue = dispatchQueue, remove] { queue->async(remove); });
    return kondu::makeTarget(weakly(this, [number, presence](SDKonduServer& server, kondu::Call call) {
        server.dispatchQueue->async(
            weakly(&server, [number, call = std::move(call)](SDKonduServer& self) { self.receive(number, call); }));
    }));
}

void SDKonduServer::addClient(ClientNumber number, kondu::Peer peer) {
    gLogCategory_SDKonduServer.debug("Connection started from %{public}@", clientName(peer));
    clients_.try_emplace(number, *this, std::move(peer));
}

void SDKonduServer::receive(ClientNumber number, kondu::Call call) {
    if (!listener_) return earlyCalls_.push_back({number, std::move(call)});
    if (const auto client = clients_.find(number); client != clients_.end()) client->second.receive(std::move(call));
}

void SDKonduServer::prefsChanged() {
    gLogCategory_SDKonduServer.warning("Prefs changed");
    agents_.prefsChanged();
    SFMainQueue()->async(daemon_.prefsChanged);
}

// Each text is made on the queue of its owner, and neither queue waits for the other.
void SDKonduServer::stateDump(std::string what, std::function<void(std::string)> done) {
    dispatchQueue->async(weakly(this, [what = std::move(what), done = std::move(done)](SDKonduServer& self) {
        SFMainQueue()->async(
            [what, done, text = self.ownState(what), rest = self.daemon_.state] { done(text + rest(what)); });
    }));
}

std::string SDKonduServer::ownState(std::string_view what) const {
    if (selectsOneFeature(what)) return agents_.state(what);
    std::string text = formatText("State dump: SharingServices\nClients: %d\n", clients_.size() - localClients_.size());
    for (const auto& [number, client] : clients_)
        if (!localClients_.contains(number)) text += "    " + clientName(client.peer) + "\n";
    text += formatText("Inside the daemon: %d\n", localClients_.size());
    return text + assertions.state() + agents_.state(what);
}
