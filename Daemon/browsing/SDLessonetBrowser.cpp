/*
 * Keeps the share targets that the teaching kit's browser reports, each with a node made from it,
 * and runs the sends to them. The kit calls back with targets found or removed, which changes the
 * table and posts a notice. Sends look up their target in the same table and are held in a list
 * until they conclude. The kit's browser is kept while there is a client or a send, and dropped at
 * an interruption.
 */
#include "Daemon/browsing/SDLessonetBrowser.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/flicket/peers/PeerIcons.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/plugins/GatheryKit.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::uint64_t flagsOfShareTarget = 193;

SFNodeRef convertShareTargetToNode(const GYKShareTarget& target) {
    // The identifier becomes the real name, and is also the person ID by which a send finds its
    // target.
    const SFNodeRef node = SFNodeCreate(target.displayName, target.identifier);
    node->secondaryName = target.secondaryName;
    node->flags = flagsOfShareTarget;
    node->iconData = target.iconImageData;
    // A target without a picture gets the icon for no contact, if there is one, and is marked as a
    // monogram either way.
    if (node->iconData.empty()) {
        node->iconData = copyIconDataForContact(std::nullopt).value_or(Bytes{});
        SFNodeAddKind(*node, kSFNodeKindMonogram);
    }
    SFNodeAddKind(*node, kSFNodeKindFlicket);
    SFNodeAddKind(*node, kSFNodeKindLessonet);
    if (target.isGroup) SFNodeAddKind(*node, kSFNodeKindLessonetGroup);
    if (target.isCourse) SFNodeAddKind(*node, kSFNodeKindLessonetCourse);
    if (!target.isGroup && !target.isCourse) SFNodeAddKind(*node, kSFNodeKindPerson);
    return node;
}

template <class List, class Field>
std::string compactDescription(const List& list, Field field) {
    std::vector<std::string> names;
    // The invocation reads a member through either kind of pointer in these lists, so targets and
    // nodes share this function.
    for (const auto& each : list) names.push_back(std::invoke(field, each));
    return '(' + join(names, ", ") + ')';
}

}  // namespace

SDLessonetBrowser::~SDLessonetBrowser() {
    if (browser_) browser_->invalidate();
    for (const auto& send : sends_) send->cancel();
}

void SDLessonetBrowser::start() {
    SharedBrowser::start();
    // Tried at each start and not just the first, so after an interruption the next client brings
    // a new browser.
    if (browser_) return;
    const auto kit = Program::current().shared<GatheryKit>();
    if (!kit->makeBrowser) return browser_log.notice("There is no teaching kit: %@", kit->makeBrowser.error());
    // The queue is tied to the lifetime, so what the kit posts after an invalidation no longer
    // arrives here.
    browser_.reset((*kit->makeBrowser)(*this, mainQueueForKit(browsing_)));
    if (browser_) browser_->resume();
}

SFNodeList SDLessonetBrowser::nodes() const {
    SFNodeList nodes;
    for (const auto& [identifier, known] : personIDToShareTarget_) nodes.push_back(known.node);
    return nodes;
}

void SDLessonetBrowser::didFindTargets(const GYKShareTargets& targets) {
    browser_log.debug("SDLessonetBrowser shareTargetBrowser:didFindTargets: %@",
                      compactDescription(targets, &GYKShareTarget::identifier));
    // A target that is reported again replaces both the old target and its node, so a holder of
    // the old node does not see the change.
    for (const auto& target : targets)
        personIDToShareTarget_[target->identifier] = {target, convertShareTargetToNode(*target)};
    browser_log.notice("SDLessonetBrowser shareTargetBrowser:didFindTargets: nodes %@",
                       compactDescription(nodes(), &SFNode::realName));
    NotificationCenter::current()->post(kBrowsingLessonetChanged);
}

void SDLessonetBrowser::didRemoveTargets(const GYKShareTargets& targets) {
    browser_log.debug("SDLessonetBrowser shareTargetBrowser:didRemoveTargets: %@",
                      compactDescription(targets, &GYKShareTarget::identifier));
    for (const auto& target : targets) personIDToShareTarget_.erase(target->identifier);
    browser_log.notice("SDLessonetBrowser shareTargetBrowser:didRemoveTargets: nodes %@",
                       compactDescription(nodes(), &SFNode::realName));
    NotificationCenter::current()->post(kBrowsingLessonetChanged);
}

// The clients stay counted, since each of them will still stop.
void SDLessonetBrowser::didInterruptWithError(const GYKError& error) {
    browser_log.error("SDLessonetBrowser didInterruptWithError %@", formatText("%d (%s)", error.code, error.text));
    if (browser_) invalidateBrowser();
}

void SDLessonetBrowser::potentiallyInvalidate() {
    // A send outlasts the clients that asked for it, so the browser must wait for both to be gone.
    if (browser_ && sends_.empty() && !hasClients()) invalidateBrowser();
}

void SDLessonetBrowser::invalidateBrowser() {
    // First of all, so that nothing the kit has already posted can refill the table that is
    // cleared below.
    browsing_.reset();
    browser_->invalidate();
    // The exchange empties the member at once while the object lives on in the queued task. An
    // observer of the notice below that calls start() therefore gets a new browser.
    queue_->async([ended = std::exchange(browser_, nullptr)] {});  // it may be the one that calls us
    personIDToShareTarget_.clear();
    NotificationCenter::current()->post(kBrowsingLessonetChanged);
}

void SDLessonetBrowser::startSendingItems(const Array& items, Dictionary properties, std::string personID,
                                          std::string bundleID, LessonetSend::Delegate delegate) {
    queue_->assertCurrent();
    const auto known = personIDToShareTarget_.find(personID);
    // An unknown person gives no target, but the send is started all the same, so that the failure
    // reaches the delegate in the usual way. The copy keeps a known target alive should the table
    // be cleared during the start.
    const auto target = known == personIDToShareTarget_.end() ? nullptr : known->second.target;
    const auto send = std::make_shared<LessonetSend>(std::move(personID), std::move(bundleID), std::move(properties),
                                                     std::move(delegate));
    // The send enters the list as this closure is made, before it starts, because it may conclude
    // within start(). The place has to stay valid while other sends come and go.
    const auto transferConcluded = [this, place = sends_.insert(sends_.end(), send)] {
        sends_.erase(place);
        // Comes after the erasure, since the last send would otherwise still count and keep the
        // browser.
        potentiallyInvalidate();
    };
    send->start(target.get(), items, transferConcluded);
}

// A send is known by the name made of person, session and client; if none has that name, nothing
// happens.
void SDLessonetBrowser::cancelSendingItemsToPersonWithID(const std::string& personID, const std::string& sessionID,
                                                         const std::string& bundleID) {
    queue_->assertCurrent();
    for (const auto& send : sends_)
        if (send->name() == LessonetSend::operationNameForPersonID(personID, sessionID, bundleID)) send->cancel();
}
