#include <algorithm>

#include "platform/ether/PeerList.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"
#include "platform/wifi/NetworkKey.h"
#include "tools/cli/News.h"
#include "tools/cli/OwnDevices.h"
#include "tools/cli/Terminal.h"
#include "tools/hotspot/Commands.h"
#include "tools/hotspot/Endings.h"
#include "vuvidir/kinhop/SFRemoteHotspotSession.h"

namespace {

using Sources = std::vector<SFRemoteHotspotDevice>;

Result<std::vector<ether::DeviceInfo>> possibleSources(const std::optional<std::string>& nameOrID = {}) {
    auto devices = TRY(ownDevicesOverBluetooth(nameOrID));
    if (Facts().get(facts::accountAltQSID).empty())
        return cli::refusal(
            "The account has no alternate identifier, by which its devices find each other's hotspots: "
            "sign in, or set the fact account-alt-id.");
    std::erase_if(devices, [](const ether::DeviceInfo& device) { return !device.hasSIM; });
    if (devices.empty())
        return cli::refusal(nameOrID ? *nameOrID + " has no SIM." : "No other device of the account has a SIM.");

    const ether::PeerList known = ether::PeerList::read(Device::current());
    std::erase_if(devices, [&](const ether::DeviceInfo& device) {
        const ether::KnownPeer* const peer = known.find(device.id);
        return peer && peer->active;
    });
    if (devices.empty()) return cli::refusal("A watch and its phone do not use each other's hotspot.");
    return devices;
}

std::string sourceText(const SFRemoteHotspotDevice& source) {
    const SFHotspotResponse said = source.response();
    const bool knowsBattery = said.batteryLife != SFHotspotResponse::unknownBattery;
    const bool knowsNetwork = said.networkType != 0;
    return formatText(
        "%@: %@battery %@", source.deviceName,
        knowsNetwork ? formatText("%@, signal %d, ", SFHotspotNetworkTypeString(said.networkType), said.signalStrength)
                     : "",
        knowsBattery ? std::to_string(said.batteryLife) + " %" : "unknown");
}

void failToBrowse(const Error& error) { Terminal::current()->fail("cannot look for hotspots: " + error.description()); }

class SourceListing {
public:
    explicit SourceListing(bool once) {
        if (once)
            look_.emplace([this] { return present(); }, "No hotspots found.");
        else
            Terminal::current()->print("Looking for your other devices' hotspots. Press Ctrl-C to end.");
    }

private:
    void found(const Sources& sources) {
        for (const SFRemoteHotspotDevice& source : sources)
            if (!look_ && !std::ranges::count(shown_, source)) printNews(sourceText(source));
        shown_ = sources;
    }

    OneLook::Lines present() const {
        OneLook::Lines lines;
        for (const SFRemoteHotspotDevice& source : shown_) lines.push_back(sourceText(source));
        return lines;
    }

    Sources shown_;
    std::optional<OneLook> look_;
    SFRemoteHotspotSession session_{[this](const Sources& sources) { found(sources); }, failToBrowse};
    const Subscription interrupt_ = endWellOnInterrupt();
};

// Finds one of the wanted sources, asks it, and joins.
class Joining {
public:
    static constexpr Duration patience = 20s;

    explicit Joining(std::vector<ether::DeviceInfo> wanted) : wanted_(std::move(wanted)) {
        hint_.arm(silenceMax);
        search_.arm(patience);
    }

private:
    void found(const Sources& sources) {
        const auto source = std::ranges::find_if(sources, [&](const SFRemoteHotspotDevice& each) {
            return std::ranges::any_of(wanted_, [&](const ether::DeviceInfo& device) {
                return equalIgnoringCase(device.bluetoothID, each.deviceIdentifier);
            });
        });
        if (source == sources.end() || !search_.armed()) return;
        hint_.cancel();
        search_.cancel();
        Terminal::current()->print("Asking " + sourceText(*source) + ".");
        session_.enableHotspotForDevice(*source, std::bind_front(join, source->deviceName));
    }

    static void join(const std::string& source, const std::optional<SFRemoteHotspotInfo>& info, const Error& error) {
        if (!info) return Terminal::current()->fail(cli::refusal(whyNoCredentials(error, source)));
        const Result<std::string> key = WPAHashPSK(info->name, info->password);
        if (!key)
            return Terminal::current()->fail(
                cli::refusal("The answer of " + source + " is of no use: " + key.error().text + "."));
        wifiControl().join(info->name, *key, endingWith("Joined \"" + info->name + "\"."));
    }

    const std::vector<ether::DeviceInfo> wanted_;
    SFRemoteHotspotSession session_{[this](const Sources& sources) { found(sources); }, failToBrowse};
    Timer hint_{SFMainQueue(), [] { Terminal::current()->printError("Looking for a hotspot. Press Ctrl-C to end."); }};
    Timer search_{
        SFMainQueue(), [] {
            Terminal::current()->fail(cli::refusal(
                "No hotspot has answered. The other device needs a ready SIM and cellular data, and must be near."));
        }};
};

}  // namespace

Result<Task> parseSourceList(Arguments arguments) {
    const bool once = takeFlag(arguments, "--once");
    TRY(cli::operands(arguments, 0));
    return Task([once] {
        if (const Error error = possibleSources().error()) return endWith(error, {});
        Program::current().publish<SourceListing>(std::make_shared<SourceListing>(once));
    });
}

Result<Task> parseJoin(Arguments arguments) {
    const std::optional<std::string> network = takeOption(arguments, "--network");
    const Arguments names = TRY(cli::operands(std::move(arguments), 0, network ? 0 : 1));
    if (network)
        return Task(
            [network] { wifiControl().joinKnownNetwork(*network, endingWith("Joined \"" + *network + "\".")); });
    return Task([name = names.empty() ? std::nullopt : std::optional(names[0])] {
        const auto sources = possibleSources(name);
        if (!sources) return endWith(sources.error(), {});
        if (!Facts().get(facts::wifi)) return Terminal::current()->fail(cli::refusal("Wi-Fi is off."));
        Program::current().publish<Joining>(std::make_shared<Joining>(*sources));
    });
}
