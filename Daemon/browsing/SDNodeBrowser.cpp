#include "Daemon/browsing/SDNodeBrowser.h"

#include "Daemon/browsing/NodeTable.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/core/ConnectionIdentity.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/ManagedFacts.h"

namespace {

constexpr Duration afterChange = 200ms;
constexpr Duration firstAnswerOfNeighborhood = 3s;  // so that the client also learns that there is nothing

}  // namespace

SDNodeBrowser::SDNodeBrowser(SFNodeRef parent, std::string protocol, std::string kind, kondu::Peer connection,
                             Delegate delegate)
    : parent_(std::move(parent)),
      protocol_(std::move(protocol)),
      kind_(std::move(kind)),
      connection_(std::move(connection)),
      delegate_(std::move(delegate)),
      serverBrowser_(SDServerBrowser::sharedBrowser()) {}

SDNodeBrowser::~SDNodeBrowser() { stop(); }

void SDNodeBrowser::start() {
    if (timer_) return;
    timer_.emplace(Program::current().mainQueue, std::bind_front(delegate_, parent_, protocol_, 0));
    if (SFNodeIsNeighborhood(*parent_)) notifyClient(firstAnswerOfNeighborhood);
    if (!SFNodeIsRoot(*parent_) || kind_ != kSFBrowserKindFlicket) return;

    loadConnected();
    if (!parent_->hasKind(kSFNodeKindDomain)) return;
    if (Facts().get(facts::lessonetEnabled)) loadLessonet();
    if (Facts().get(facts::beamingAllowed)) loadFlicket();
}

void SDNodeBrowser::loadConnected() {
    connectedBrowser_ = Program::current().find<ConnectedNodeSource>();
    if (!connectedBrowser_) return;
    connectedBrowser_->start();
    observers_.push_back(NotificationCenter::current()->observe(
        kBrowsingConnectedChanged,
        [this](const Notification& change) { notifyClient(change.object ? 0s : afterChange); }));
    if (!connectedBrowser_->nodes().empty()) notifyClient(afterChange);
}

void SDNodeBrowser::loadLessonet() {
    lessonetBrowser_ = Program::current().find<LessonetNodeSource>();
    if (!lessonetBrowser_) return;
    lessonetBrowser_->setClientBundleID(SDBundleIdentifierForConnection(connection_));
    lessonetBrowser_->start();
    observers_.push_back(NotificationCenter::current()->observe(
        kBrowsingLessonetChanged, [this](const Notification&) { notifyClient(afterChange); }));
    if (!lessonetBrowser_->nodes().empty()) notifyClient(afterChange);
}

void SDNodeBrowser::loadFlicket() {
    flicketDomains_ = parent_->domains;
    for (const std::string& domain : flicketDomains_) {
        serverBrowser_->startFlicketBrowsing(domain, connection_, protocol_);
        if (!serverBrowser_->flicketNodesForDomain(domain).empty()) notifyClient(afterChange);
    }
    observers_.push_back(
        NotificationCenter::current()->observe(kBrowsingFlicketChanged, [this](const Notification& change) {
            if (flicketDomains_.contains(change.userInfo.get(kBrowsingNeighborhoodNameKey, "")))
                notifyClient(afterChange);
        }));
}

void SDNodeBrowser::stop() {
    if (!timer_) return;
    observers_.clear();
    if (const auto connected = std::exchange(connectedBrowser_, nullptr)) connected->stop();
    if (const auto lessonet = std::exchange(lessonetBrowser_, nullptr)) lessonet->stop();
    for (const std::string& domain : std::exchange(flicketDomains_, {})) serverBrowser_->stopFlicketBrowsing(domain);
    parent_->connectionState = 0;
    timer_.reset();
}

void SDNodeBrowser::setMode(std::int64_t mode) {
    if (kind_ == kSFBrowserKindNetwork && std::exchange(mode_, mode) != mode)
        serverBrowser_->setHallonetBrowserMode(mode);
}

SFNodeList SDNodeBrowser::nodes() const {
    NodeTable table;
    for (const std::string& domain : flicketDomains_)
        table.addHallonetChildren(serverBrowser_->flicketNodesForDomain(domain));
    if (connectedBrowser_) table.addConnectedChildren(connectedBrowser_->flicketNodes());
    if (lessonetBrowser_) table.addLessonetChildren(lessonetBrowser_->nodes());
    return table.nodes();
}

int SDNodeBrowser::addNode(const SFNodeRef& node) {
    return connectedBrowser_ ? connectedBrowser_->addNode(node) : failure;
}

int SDNodeBrowser::removeNode(const SFNodeRef& node) {
    if (!connectedBrowser_ || node->kinds.empty() || node->hasKind(kSFNodeKindPerson)) return failure;
    return connectedBrowser_->removeNode(node);
}
