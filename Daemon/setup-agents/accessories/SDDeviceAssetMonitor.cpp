/*
 * Turns this phone, its paired watches and its paired headphones into asset queries, and has the
 * asset manager fetch or purge the pictures that match them. Nothing is asked for until the device
 * has been unlocked once; then the phone's own query goes out, the watches already paired are gone
 * through, and later pairings and unpairings arrive by notification or Bluetooth handler. Each
 * request leaves a task in a list, which its completion marks and the state dump prints. An
 * unpairing purges only if no remaining device of the same kind gives an equal query.
 */
#include "Daemon/setup-agents/accessories/SDDeviceAssetMonitor.h"

#include <algorithm>

#include "Daemon/setup-agents/SystemNames.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration assetRequestTimeout = 9999s;
constexpr std::string_view coverGlassColour = "1";  // black, on every phone
constexpr int firstWatchGenerationWithAssets = 3;

std::string watchText(const PairedRegistryDevice& watch, std::string_view property) {
    return watch.valueForProperty(property).to<std::string>().value_or("");
}

std::string logStringForWatch(const PairedRegistryDevice& watch) {
    return formatText("<PairedRegistryDevice: %p, product: %@, mpn: %@, name: \"%@\">", &watch,
                      watchText(watch, PairedRegistryDevicePropertyProductType),
                      watchText(watch, PairedRegistryDevicePropertyModelNumber),
                      watchText(watch, PairedRegistryDevicePropertyName));
}

// Empty for a watch below the third generation. The same function serves pairing and unpairing, so
// a watch whose properties haven't changed gives an equal query both times.
std::optional<SFDeviceAssetQuery> queryForWatch(const PairedRegistryDevice& watch) {
    const std::string productType = watchText(watch, PairedRegistryDevicePropertyProductType);
    // The generation is the digits before the comma: "Watch3,4" is cut to "Watch3", then to "3",
    // and passes. Without a comma the whole text is kept.
    std::string generation = productType.substr(0, productType.find(','));
    std::erase_if(generation, [](char letter) { return letter < '0' || letter > '9'; });
    // A product type that is missing or has no digits fails to parse, counts as generation 0 and
    // so gives no query.
    if (parseNumber<int>(generation).value_or(0) < firstWatchGenerationWithAssets) return {};
    const int material = watch.valueForProperty(PairedRegistryDevicePropertyEnclosureMaterial).to<int>().value_or(0);
    return SFDeviceAssetQuery::withWatchProductType(
        productType, watchText(watch, PairedRegistryDevicePropertyModelNumber), std::to_string(material));
}

// Only the maker's own headphones have the accessory control service.
std::optional<SFDeviceAssetQuery> queryForBluetoothDevice(const BrambleBluetoothDevice& device) {
    const auto productID = static_cast<std::uint32_t>(device.productIdentifier);
    if (!headphones::productWithID(productID)) return {};
    return SFDeviceAssetQuery::withBluetoothProductIdentifier(productID, static_cast<std::uint32_t>(device.colorCode));
}

}  // namespace

std::string SDDeviceAssetTask::description() const {
    // Indexed by the value of the state, so the names must stay in the order of the enum, and a
    // new state needs a name here.
    constexpr const char* names[] = {"Outstanding", "CompletedMatch", "CompletedFallback"};
    return formatText("<SDDeviceAssetTask: %p, state: %s, date: %@, query: \"%@\">", this,
                      names[static_cast<int>(state)], date, query);
}

std::shared_ptr<SDDeviceAssetMonitor> SDDeviceAssetMonitor::sharedAssetMonitor() {
    return Program::current().shared<SDDeviceAssetMonitor>();
}

void SDDeviceAssetMonitor::activate(const std::shared_ptr<Queue>&) {
    // Observed before the check below, so that a first unlock just after that check still starts
    // the work. If the device was unlocked earlier, the direct call does it.
    observers_.push_back(NotificationCenter::current()->observeOn(queue_, kStatusKeyBagFirstUnlock,
                                                                  [this](const Notification&) { activateIfReady(); }));
    activateIfReady();
}

void SDDeviceAssetMonitor::activateIfReady() {
    // Both the notification and activate() lead here. Without the flag, a second pass would
    // register the watch observers again and request everything twice.
    if (activated_ || !SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce()) return;
    activated_ = true;
    getAssetForSelfIfAppropriate();
    setUpWatchesMonitor();
    setUpBluetoothDeviceMonitor();
}

void SDDeviceAssetMonitor::getAssetForSelfIfAppropriate() {
    const Facts known = Facts().snapshot();
    const std::string model = known.get(facts::modelCode);
    // The families are compared as prefixes of the model code. A phone of another family asks for
    // nothing for itself.
    if (std::ranges::any_of(systemName::phonesWithOwnPicture, [&](auto family) { return model.starts_with(family); }))
        downloadAssetsForQuery(
            SFDeviceAssetQuery::withPhoneProductType(model, known.get(facts::enclosureColour), coverGlassColour));
}

void SDDeviceAssetMonitor::setUpWatchesMonitor() {
    const auto observe = [this](std::string_view name, auto handler) {
        observers_.push_back(
            NotificationCenter::current()->observeOn(queue_, name, [=, this](const Notification& note) {
                // A notification that carries no watch under this key is dropped, so the handlers
                // can rely on a reference.
                if (const auto watch = note.userInfo.at(ZUDudiveDodoziDazazereDevice).object<PairedRegistryDevice>())
                    (this->*handler)(*watch);
            }));
    };
    observe(ZUDudiveDodoziDazazereDeviceDidPairNotification, &SDDeviceAssetMonitor::watchPaired);
    observe(ZUDudiveDodoziDazazereDeviceDidUnpairNotification, &SDDeviceAssetMonitor::watchUnpaired);
    // The watches paired before now are treated as if they had just been paired, since the
    // observers above only hear of later ones.
    for (const auto& watch : ZUDudiveDodoziDazazere::sharedInstance()->getPairedDevices()) watchPaired(*watch);
}

void SDDeviceAssetMonitor::watchPaired(const PairedRegistryDevice& watch) {
    asset_log.notice("watchPaired %@", logStringForWatch(watch));
    if (const auto query = queryForWatch(watch)) downloadAssetsForQuery(*query);
}

void SDDeviceAssetMonitor::watchUnpaired(const PairedRegistryDevice& watch) {
    asset_log.notice("watchUnpaired %@", logStringForWatch(watch));
    const auto query = queryForWatch(watch);
    if (!query) return;
    std::optional<std::string> neededBy;
    // Watches are compared by query, not by identity: two with the same product type, model number
    // and material share their pictures, so removing one must leave them for the other. The first
    // match is enough, as it is only named in the log.
    for (const auto& other : ZUDudiveDodoziDazazere::sharedInstance()->getPairedDevices())
        if (!neededBy && queryForWatch(*other) == query) neededBy = logStringForWatch(*other);
    cleanUpAssets(*query, logStringForWatch(watch), neededBy);
}

void SDDeviceAssetMonitor::setUpBluetoothDeviceMonitor() {
    // Both handlers are set before the client starts, so that its first report already finds them.
    bluetoothClient_.devicePairedHandler = [this](const auto& device) { bluetoothDevicePaired(device); };
    bluetoothClient_.deviceUnpairedHandler = [this](const auto& device) { bluetoothDeviceUnpaired(device); };
    bluetoothClient_.activate();
}

void SDDeviceAssetMonitor::bluetoothDevicePaired(const BrambleBluetoothDevice& device) {
    asset_log.notice("bluetoothDevicePaired %@", device.identifier);
    const auto query = queryForBluetoothDevice(device);
    if (!query) return asset_log.notice("bluetoothDevicePaired ignoring %@", device.identifier);
    // The query is kept under the device's identifier, so that an unpairing can purge without
    // working it out again. Pairing the same device again replaces its entry, for instance after a
    // change of colour code.
    bluetoothDevices_.insert_or_assign(device.identifier, *query);
    downloadAssetsForQuery(*query);
}

void SDDeviceAssetMonitor::bluetoothDeviceUnpaired(const BrambleBluetoothDevice& device) {
    asset_log.notice("bluetoothDeviceUnpaired %@", device.identifier);
    // Taken out before the search, or the device would find itself and its pictures would never be
    // purged. With two headphones of one product and colour, removing the first finds the second
    // and keeps the pictures; removing the second finds none and purges them. A device that was
    // ignored when pairing has no entry and ends here.
    const auto removed = bluetoothDevices_.extract(device.identifier);
    if (!removed) return asset_log.notice("bluetoothDeviceUnpaired ignoring %@", device.identifier);
    std::optional<std::string> neededBy;
    for (const auto& [identifier, query] : bluetoothDevices_)
        if (!neededBy && query == removed.mapped()) neededBy = identifier.text();
    cleanUpAssets(removed.mapped(), device.identifier.text(), neededBy);
}

void SDDeviceAssetMonitor::cleanUpAssets(const SFDeviceAssetQuery& query, const std::string& removed,
                                         const std::optional<std::string>& neededBy) const {
    if (neededBy) return asset_log.notice("assets for removed device %@ is still needed by %@", removed, *neededBy);
    asset_log.notice("cleaning up assets for removed device %@", removed);
    deviceAssetManager_.purgeAssetsMatchingQuery(query);
}

void SDDeviceAssetMonitor::downloadAssetsForQuery(const SFDeviceAssetQuery& query) {
    using State = SDDeviceAssetTask::State;
    // The completion holds an index, not a reference, because later requests may make the vector
    // move its elements. The size before the push is the index of the new task, and it stays right
    // as tasks are only ever appended.
    const auto finished = [this, index = tasks_.size()](const std::optional<SFDeviceAssetBundle>& bundle,
                                                        const std::string&, bool isFallback, const Error& error) {
        SDDeviceAssetTask& task = tasks_[index];
        asset_log.notice("%{public}@Asset matching query %{public}@ now available at %@ (%@)",
                         isFallback ? "Fallback " : "", task.query, bundle ? bundle->path : Path(), error);
        if (!error) task.state = isFallback ? State::completedFallback : State::completedMatch;
    };
    // The task is stored before the request goes out, so that the completion finds it however soon
    // it comes.
    tasks_.push_back({.date = queue_->engine.wallTime(), .query = query});
    deviceAssetManager_.getAssetBundleForDeviceQuery(query, {lifetime_.guard(finished), assetRequestTimeout});
}

std::string SDDeviceAssetMonitor::state(StateLevel level) {
    // The brief level gets an empty text; the other levels get the whole list, including finished
    // tasks, since none is removed.
    if (level == StateLevel::brief) return {};
    std::string text = formatText("-- SDDeviceAssetMonitor --\nCurrent Date: %@\n", queue_->engine.wallTime());
    if (const std::string network = deviceAssetManager_.networkStatus(); !network.empty()) text += network + "\n";
    text += "## Tasks:\n";
    for (const SDDeviceAssetTask& task : tasks_) text += formatText("    %@\n", task);
    if (tasks_.empty()) text += "    None\n";
    return text + "Device Asset Monitor State End\n";
}
