#include "tools/device/SetupCommands.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "tools/device/ScreenSession.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/SetupRequests.h"
#include "vuvidir/setup/SFSystemSession.h"

namespace {

constexpr Duration searchLimit = 5s;
constexpr Duration outcomeDelayMax = 5s;  // a card may be gone before its notification has come

Result<void> askForCard(const std::function<void(SFSetupRequests&, kondu::Reply<Error>)>& request) {
    const auto queue = Program::current().makeQueue("setup");
    std::optional<SFClient> client;
    const Error error =
        waitForAnswer(*queue, "conveyd", [&](auto done) { request(client.emplace(queue).setup(), done); }).error();
    queue->sync([&] { client.reset(); });
    if (!error) return {};
    if (error.is(osStatusDomain, kSFStatusInUse)) return cli::refusal("Another setup card is up. Close it first.");
    if (error.is(osStatusDomain, kSFStatusUnknown)) return cli::refusal("This device cannot show cards.");
    return namingDaemon(error, "conveyd");
}

Result<SFDevice> findNearby(const std::string& name) {
    const auto queue = Program::current().makeQueue("search");
    std::optional<SFDeviceDiscovery> discovery;
    std::optional<SFDevice> found;
    const Result<void> search = waitForAnswer(*queue, "conveyd", [&](kondu::Reply<Error> done) {
        const auto consider = [&, done](const SFDevice& device, auto...) {
            if (found || device.name != name || !device.paired) return;  // others choose their names
            found = device;
            done({});
        };
        discovery.emplace().dispatchQueue = queue;
        discovery->purpose = "device setup repair";
        discovery->discoveryFlags = SFDiscoveryNearbyInfo | SFDiscoveryActions;
        discovery->changeFlags = SFDeviceChangeAttributes;
        discovery->deviceFoundHandler = consider;
        discovery->deviceChangedHandler = consider;
        discovery->timeout = searchLimit;
        discovery->timeoutHandler = [done] { done({}); };
        discovery->activateWithCompletion([done](const Error& error) {
            if (error) done(error);
        });
    });
    queue->sync([&] { discovery.reset(); });
    if (!search) return namingDaemon(search.error(), "conveyd");
    if (!found) return cli::refusal(formatText("No device of yours named \"%s\" is near.", name));
    return *found;
}

// Waits for what the profile picker reports. A picker that is closed without a choice reports nothing, and only leaves
// the screen. Lives on its queue.
class ProfileOutcome {
public:
    explicit ProfileOutcome(const std::shared_ptr<Queue>& queue)
        : silence_(queue, [this] { known.signal(); }),
          layout_(Facts().observe(facts::displayLayout, queue, [this] { layoutChanged(); })),
          report_(DistributedCenter::current()->observe(
              {.name = std::string(kSFDeviceProfileNotification), .queue = queue},
              [this](const DistributedNotification& notification) {
                  if (!errorCode) errorCode = notification.userInfo.at("errorCode").to<std::int64_t>();
                  if (errorCode) known.signal();
              })) {}

    const Semaphore known;
    std::optional<std::int64_t> errorCode;

private:
    void layoutChanged() {
        const bool isUp = std::ranges::count(Facts().get(facts::displayLayout), Value("com.velmar.Cardstage"));
        if (isUp) silence_.cancel();
        if (std::exchange(wasUp_, isUp) && !isUp) silence_.arm(outcomeDelayMax);
    }

    bool wasUp_ = false;
    Timer silence_;
    const Subscription layout_, report_;
};

Result<void> tellOfProfile(std::optional<std::int64_t> errorCode) {
    if (!errorCode) return cli::refusal("The card was closed before the profile was installed.");
    switch (*errorCode) {
        case 0: cli::printLine("The profile is installed."); return {};
        case kSFStatusNotFound: return cli::refusal("No device that takes the profile is near.");
        case kSFStatusCancelled: return cli::refusal("No device was chosen.");
        default: return cli::refusal(formatText("The profile could not be installed (error %d).", *errorCode));
    }
}

}  // namespace

Result<void> setupRepairCommand(const Path&, Arguments arguments) {
    const Arguments names = TRY(cli::operands(std::move(arguments), 1));
    const SFDevice device = TRY(findNearby(names[0]));
    return askForCard([&](SFSetupRequests& setup, auto done) { setup.repairDevice(device, 0, done); });
}

Result<void> setupProfileCommand(const Path&, Arguments arguments) {
    std::uint32_t kinds = 0;
    if (takeFlag(arguments, "--tv-boxes")) kinds |= SFDevicePickerTVBoxes;
    if (takeFlag(arguments, "--speakers")) kinds |= SFDevicePickerSpeakers;
    const Arguments files = TRY(cli::operands(std::move(arguments), 1));
    const Dictionary info{{"profileData", TRY(readFile(files[0], SFProfileSizeMax))},
                          {"pickerFlags", kinds ? kinds : SFDevicePickerTVBoxes | SFDevicePickerSpeakers}};

    const auto queue = Program::current().makeQueue("profile");
    std::optional<ProfileOutcome> outcome;
    queue->sync([&] { outcome.emplace(queue); });
    const Result<void> asked =
        askForCard([&](SFSetupRequests& setup, auto done) { setup.showDevicePickerWithInfo(info, done); });
    if (asked) outcome->known.wait();
    const auto errorCode = queue->syncValue([&] {
        const auto code = outcome->errorCode;
        outcome.reset();
        return code;
    });
    TRY(asked);
    return tellOfProfile(errorCode);
}

Result<void> setupAccessoryCommand(const Path&, Arguments arguments) {
    const Arguments addresses = TRY(cli::operands(std::move(arguments)));
    if (addresses.size() != 1 || addresses[0].empty() || !isUtf8(addresses[0])) return cli::misuse();
    return askForCard(
        [&](SFSetupRequests& setup, auto done) { setup.triggerDwelloraDeviceDetectedWithURL(addresses[0], done); });
}
