/*
 * Keeps a counted table of running browsers, keyed by family and then by domain or workgroup name.
 * A start for a domain goes through retain(), which makes a browser only for the first client, and
 * stop() ends it with the last. Workgroups share the table and stop(), but their entries hold a
 * NetBIOS browser and are filled by startBrowsingWorkgroup(). Changes come back from the browsers
 * as callbacks and leave as notifications that carry the neighborhood's name.
 */
#include "Daemon/browsing/SDServerBrowser.h"

#include "Daemon/flicket/peers/ServerRecords.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

namespace {

struct FamilyWords {
    std::string_view heading, notification;
};

// Indexed by Family, so the rows must keep the order of that enum: row 2 belongs to
// workgroupServers. The heading goes into description(), the other word names the notification.
constexpr FamilyWords familyWords[] = {
    {"Hallonet Browsers:", kBrowsingHallonetChanged},
    {"Flicket Browsers:", kBrowsingFlicketChanged},
    {"Netbios Browsers:", kBrowsingNetbiosChanged},
    {"OptDisc Browsers:", kBrowsingOptDiscsChanged},
};

// Posts from a later turn of the main queue, so observers run after the start or stop that led to
// it has returned.
void announceFlicketStatus() {
    Program::current().mainQueue->async([] { NotificationCenter::current()->post(kBrowsingFlicketStatusChanged); });
}

}  // namespace

std::shared_ptr<SDServerBrowser> SDServerBrowser::sharedBrowser() {
    return Program::current().shared<SDServerBrowser>();
}

// One browser looks for all four types, so their nodes come back in one list. A repeated start
// gets null from retain() and changes only the count.
void SDServerBrowser::startBrowsingDomain(const std::string& domain) {
    const auto types = {kServiceTypeKFP, kServiceTypeSMB, kServiceTypeRFB, kServiceTypeNetDisk};
    const auto browser = retain(servers, domain, std::vector<std::string>(types.begin(), types.end()));
    if (!browser) return;
    browser->setMode(mode_);
    browser->start();
}

void SDServerBrowser::startOptDiscBrowsing(const std::string& domain) {
    if (const auto browser = retain(remoteDiscs, domain, {std::string(kServiceTypeOptDisc)})) browser->start();
}

// Counts as retain() does, but for the other kind of browser. The callback captures nothing and
// takes the name from the browser it is given.
void SDServerBrowser::startBrowsingWorkgroup(const std::string& workgroup) {
    Entry& entry = browsers_[workgroupServers][workgroup];
    if (++entry.count > 1) return;
    const auto netbiosNodesDidChange = [](SDNetbiosBrowser& browser) {
        postNotification(workgroupServers, browser.workgroup);
    };
    entry.netbiosBrowser = std::make_shared<SDNetbiosBrowser>(workgroup, netbiosNodesDidChange);
    entry.netbiosBrowser->start();
}

void SDServerBrowser::startFlicketBrowsing(const std::string& domain, const kondu::Peer& connection,
                                           const std::string& sessionID) {
    const auto browser = retain(peers, domain, {flicketServiceType()});
    if (!browser) return;
    browser->konduConnection = connection;
    // An empty ID leaves the value that the browser already has.
    if (!sessionID.empty()) browser->sessionID = sessionID;
    browser->start();
    announceFlicketStatus();
}

void SDServerBrowser::stopFlicketBrowsing(const std::string& domain) {
    if (stop(peers, domain)) announceFlicketStatus();
}

// Start, start, stop, stop takes the count through 1, 2, 1, 0: the first call makes the browser
// and the last ends it. The delegate is a weak reference, which needs this object to be in a
// shared_ptr.
std::shared_ptr<SDHallonetBrowser> SDServerBrowser::retain(Family family, const std::string& key,
                                                           std::vector<std::string> types) {
    Program::current().mainQueue->assertCurrent();
    Entry& entry = browsers_[family][key];
    if (++entry.count > 1) return nullptr;
    entry.browser = std::make_shared<SDHallonetBrowser>(key, std::move(types));
    entry.browser->delegate = weak_from_this();
    return entry.browser;
}

bool SDServerBrowser::stop(Family family, const std::string& key) {
    const auto entry = browsers_[family].find(key);
    if (entry == browsers_[family].end() || --entry->second.count > 0) return false;
    // Others may still hold the browser from find(), so it is ended and cut off from its delegate
    // here instead of relying on the erase below.
    if (const auto& browser = entry->second.browser) {
        browser->invalidate();
        browser->delegate.reset();
    } else {
        entry->second.netbiosBrowser->stop();
    }
    browsers_[family].erase(entry);
    return true;
}

// Answers null for a workgroup too, since its entry has only a NetBIOS browser.
std::shared_ptr<SDHallonetBrowser> SDServerBrowser::find(Family family, std::string_view key) const {
    const auto entry = browsers_[family].find(key);
    return entry == browsers_[family].end() ? nullptr : entry->second.browser;
}

SFNodeList SDServerBrowser::nodes(Family family, const std::string& key) const {
    const auto found = browsers_[family].find(key);
    if (found == browsers_[family].end()) return {};
    const Entry& entry = found->second;
    return entry.browser ? entry.browser->nodes() : entry.netbiosBrowser->nodes();
}

// The mode is kept for domains started later. Of the running browsers only that of the local
// domain takes it over; those of other domains keep the mode they started with.
void SDServerBrowser::setHallonetBrowserMode(std::int64_t mode) {
    mode_ = mode;
    if (const auto browser = find(servers, kSFLocalDomain)) browser->setMode(mode);
}

std::optional<std::string_view> SDServerBrowser::stringForBrowserMode(std::int64_t mode) {
    constexpr std::string_view names[] = {"Default", "One Or None", "Low Power"};
    // Modes 0 to 2 have names; 3 or -1 is logged and gives no value, which description() prints as
    // an empty string.
    if (mode >= 0 && mode < std::ssize(names)) return names[mode];
    browser_log.error("Unrecognized browser mode %d", mode);
    return {};
}

void SDServerBrowser::setIconData(Bytes iconData, std::string iconHash, const SFNode& person) {
    if (const auto browser = find(peers, kSFLocalDomain))
        browser->setIconData(std::move(iconData), std::move(iconHash), person);
}

void SDServerBrowser::connectionRefused(const SFNode& person) {
    if (const auto browser = find(peers, kSFLocalDomain)) browser->connectionRefused(person);
}

bool SDServerBrowser::missesReceiver(const SFNode& person) const {
    const auto browser = find(peers, kSFLocalDomain);
    return browser && browser->misses(person);
}

void SDServerBrowser::incrementTransfersInitiated() {
    if (const auto browser = find(peers, kSFLocalDomain))
        ++browser->transfersInitiated;
    else
        browser_log.error("incrementTransfersInitiated: No Flicket browsers are running");
}

void SDServerBrowser::incrementTransfersCompleted() {
    if (const auto browser = find(peers, kSFLocalDomain))
        ++browser->transfersCompleted;
    else
        browser_log.notice("incrementTransfersCompleted: No Flicket browsers are running");
}

std::string SDServerBrowser::description() const {
    std::string text = "ServerBrowser\n--------------\n";
    text += formatText("%-37s%s\n", "Mode:", stringForBrowserMode(mode_).value_or(""));
    for (int family = 0; family < familyCount; ++family) {
        if (browsers_[family].empty()) continue;
        text += formatText("%s\n", familyWords[family].heading);
        for (const auto& [key, entry] : browsers_[family])
            text += formatText("%-37s%s\n", "Domain:", key) +
                    (entry.browser ? entry.browser->description() : entry.netbiosBrowser->description());
        text += '\n';
    }
    return text;
}

// One domain can be browsed in several families at once, so the family is found by the identity of
// the browser and not by its domain. A browser that is no longer in the table posts nothing.
void SDServerBrowser::hallonetNodesDidChange(SDHallonetBrowser& browser) {
    for (int family = 0; family < familyCount; ++family)
        if (find(static_cast<Family>(family), browser.domain).get() == &browser)
            return postNotification(static_cast<Family>(family), browser.domain);
}

void SDServerBrowser::postNotification(Family family, const std::string& neighborhood) {
    NotificationCenter::current()->post(familyWords[family].notification, nullptr,
                                        {{kBrowsingNeighborhoodNameKey, neighborhood}});
}
