#include "tools/device/NearbyCommand.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <list>

#include "platform/ether/PeerList.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Signals.h"
#include "platform/queues/Timer.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "vuvidir/SFBLEScanner.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/nearby/AdvertisementFields.h"

using bluetooth::Kind;

namespace {

constexpr Duration listeningTime = 1200ms;  // everybody repeats within it
constexpr std::uint32_t changesShown = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;

void printNow(std::string_view line) {
    cli::printLine(line);
    std::fflush(stdout);
}

// One line of the list.
struct NearbyRow {
    std::string name, what;
    int rssi = 0;
    std::string details;

    std::string text(std::size_t nameWidth) const {
        return std::string(
            trimmed(formatText("%s   %-10s   %3d dBm   %s", cli::column(name, nameWidth), what, rssi, details)));
    }
    bool operator==(const NearbyRow&) const = default;
};

// Who is around, as conveyd reports it. Lives on its queue.
class NearbyList {
public:
    using Ended = std::function<void(const Error&)>;

    NearbyList(std::shared_ptr<Queue> queue, bool all, bool follows, Ended ended)
        : queue_(std::move(queue)),
          follows_(follows),
          ended_(std::move(ended)),
          hint_(queue_, [] { printWaiting("conveyd"); }),
          limit_(queue_, [this] { ended_(posixError(posix::timedOut, "conveyd does not answer")); }) {
        discover();
        if (!all) return;
        for (const Kind type : {Kind::accessory, Kind::nearbyInfo, Kind::watchSetup, Kind::action})
            start(scanners_.emplace_back(type));
    }

private:
    using Key = std::pair<Uuid, Kind>;

    static Error unreachable() { return posixError(posix::notConnected, "conveyd cannot be reached"); }

    // Begins anew when conveyd has ended, and so learns whether there is a next one.
    void discover() {
        hint_.arm(silenceMax);
        limit_.arm(daemonLimit);
        SFDeviceDiscovery& own = own_.emplace();
        own.discoveryFlags = SFDiscoveryNearbyInfo;
        if (!listed_) {
            own.timeout = listeningTime;
            own.timeoutHandler = [this] { list(); };
        }
        own.interruptionHandler = [this] {
            if (!limit_.armed()) return discover();
            ended_(unreachable());
        };
        start(own);
    }

    template <class Scan>
    void start(Scan& scan) {
        scan.dispatchQueue = queue_;
        scan.purpose = "device nearby";
        scan.changeFlags = changesShown;
        scan.deviceFoundHandler = [this](const auto& device) { this->seen(device); };
        scan.deviceChangedHandler = [this](const auto& device, std::uint32_t) { this->seen(device); };
        scan.deviceLostHandler = [this](const auto& device) { this->lost(device); };
        scan.activateWithCompletion([this](const Error& error) {
            hint_.cancel();
            limit_.cancel();
            if (error) ended_(error.domain == kondu::errorDomain ? unreachable() : error);
        });
    }

    static NearbyRow rowFor(const SFBLEDevice& sighting, std::string name, std::string what) {
        Dictionary fields = sighting.advertisementFields;
        fields.erase(adField::name);
        return {name.empty() ? sighting.identifier.text() : name, std::move(what), sighting.rssi,
                adField::show(fields)};
    }

    // The nearby info of an own device is the discovery's to tell, which knows its name.
    static bool isLeftToDiscovery(const SFBLEDevice& sighting) {
        return sighting.advertisementType == Kind::nearbyInfo && sighting.paired &&
               std::ranges::any_of(ether::PeerList::read(Device::current()).peers, [&](const auto& peer) {
                   return Uuid::parse(peer.info.bluetoothID) == sighting.identifier;
               });
    }

    void seen(const SFDevice& device) {
        NearbyRow row = rowFor(device.bleDevice, device.name, "own device");
        row.details = device.model + " " + row.details;
        put({device.identifier, Kind::nearbyInfo}, std::move(row));
    }
    void seen(const SFBLEDevice& sighting) {
        if (isLeftToDiscovery(sighting)) return;
        put({sighting.identifier, sighting.advertisementType},
            rowFor(sighting, sighting.advertisementFields.get(adField::name, ""),
                   formatText("type %d", sighting.advertisementType)));
    }
    void put(const Key& key, NearbyRow row) {
        if (std::exchange(rows_[key], row) != row && listed_) printNow(row.text(nameWidth_));
    }

    void lost(const SFDevice& device) { lost(device.bleDevice); }
    void lost(const SFBLEDevice& sighting) {
        const auto row = rows_.extract({sighting.identifier, sighting.advertisementType});
        if (row && listed_) printNow(formatText("%s is gone (%s)", row.mapped().name, row.mapped().what));
    }

    void list() {
        std::vector<NearbyRow> rows;
        for (const auto& [key, row] : rows_) {
            rows.push_back(row);
            nameWidth_ = std::max(nameWidth_, toCodePoints(row.name).size());
        }
        std::ranges::sort(rows, {}, [](const NearbyRow& row) { return std::tie(row.what, row.name); });
        for (const NearbyRow& row : rows) printNow(row.text(nameWidth_));
        if (rows.empty())
            printNow(!Facts().get(facts::bluetooth) ? "Bluetooth is off."
                     : scanners_.empty()            ? "No own device is near."
                                                    : "Nothing is near.");
        listed_ = follows_;
        if (!follows_) ended_({});
    }

    const std::shared_ptr<Queue> queue_;
    const bool follows_;
    const Ended ended_;
    std::map<Key, NearbyRow> rows_;
    std::size_t nameWidth_ = 0;
    bool listed_ = false;  // from then on each change is printed
    Timer hint_, limit_;   // armed until conveyd has answered
    std::optional<SFDeviceDiscovery> own_;
    std::list<SFBLEScanner> scanners_;
};

}  // namespace

Result<void> nearbyCommand(const Path&, Arguments arguments) {
    const bool all = takeFlag(arguments, "--all"), follows = takeFlag(arguments, "--follow");
    TRY(cli::operands(arguments, 0));

    const auto queue = Program::current().makeQueue("nearby");
    const Semaphore ended;
    Error failure;
    const auto end = [&](const Error& error) {
        failure = error;
        ended.signal();
    };
    std::optional<NearbyList> list;
    queue->sync([&] { list.emplace(queue, all, follows, end); });
    const Subscription interrupt =
        Program::current().shared<Signals>()->handle(SIGINT, queue, [ended] { ended.signal(); });
    ended.wait();
    queue->sync([&] { list.reset(); });
    if (failure) return failure;
    return {};
}
