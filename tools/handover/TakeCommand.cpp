/*
 * Fetches what another device has open and writes the first good answer to standard output. The
 * scanner reports advertisements, each new payload leads to a request, and asked_ holds the
 * requests under way. Lost devices and replaced activities just leave the map, since something
 * else may still come until the patience timer has run out. Any other failure ends the command
 * once no request is left.
 */
#include <unistd.h>

#include <algorithm>
#include <map>

#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "platform/values/Files.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"
#include "tools/handover/Activity.h"
#include "tools/handover/Commands.h"
#include "vuvidir/kinhop/SFActivityClients.h"

namespace {

// Asks for each activity that it hears of, and ends with the first that comes.
class Taking final : public SFKinvaleScannerClient, public std::enable_shared_from_this<Taking> {
public:
    static constexpr Duration patience = 20s;
    static constexpr std::int64_t requestSeconds = 10;

    explicit Taking(std::vector<ether::DeviceInfo> from) : from_(std::move(from)) {}

    // shared_from_this() needs a shared_ptr that already owns the object, so the scanner is made
    // here and not in the constructor.
    void start() {
        scanner_.emplace(shared_from_this());
        scanner_->errorHandler = failWithoutService;
        scanner_->scanForTypes(SFActivityScanTypeKinhop);
        hint_.arm(silenceMax);
        patience_.arm(patience);
    }

private:
    struct Request {
        Bytes wanted;
        int number = 0;
    };

    void receivedAdvertisement(SFActivityAdvertisement heard) override {
        const SFPeerDevice& device = heard.device;
        if (!std::ranges::count(from_, device.uniqueID, &ether::DeviceInfo::id)) return;
        if (!heard.advertisementPayload) return stopWaitingFor(device);
        const Bytes& wanted = *heard.advertisementPayload;
        Request& request = asked_[device.uniqueID];
        // A repeated advertisement must not ask again while its request is under way.
        if (request.wanted == wanted) return;
        // The number tells a late failure from a current one. If a device was asked as 1 and then,
        // for a new payload, as 2, the failure of 1 finds 2 in the map and is ignored.
        request = {wanted, ++requestCount_};
        scanner_->activityPayloadFromDevice(device, wanted, {}, requestSeconds,
                                            std::bind_front(&Taking::answered, this, device, request.number));
    }

    // What the daemon tells a new client may be up to ten seconds old.
    void lostDeviceWithDevice(SFPeerDevice device) override { stopWaitingFor(device); }

    void stopWaitingFor(const SFPeerDevice& device) {
        asked_.erase(device.uniqueID);
        giveUpUnlessHopeful();
    }

    void answered(const SFPeerDevice& device, int requestNumber, const std::optional<Bytes>& payload,
                  const Error& error) {
        // Comes before the check of the number: bytes that have arrived are welcome, even from a
        // request that was replaced or whose device is lost.
        if (payload && !error) return deliver(*payload);
        const auto latest = asked_.find(device.uniqueID);
        if (latest == asked_.end() || latest->second.number != requestNumber) return;
        asked_.erase(latest);
        // No failure to report, as the device may advertise its next activity at any moment.
        if (isActivityReplaced(error)) return giveUpUnlessHopeful();
        // Another device may still answer, so just the failure of the last request is told.
        if (!asked_.empty()) return;
        Terminal::current()->fail(cli::refusal(device.name + " has something open, but it could not be fetched: " +
                                               (error ? error.description() : "the answer is empty") + "."));
    }

    // A terminal gets no control characters; anything else gets the bytes as they are.
    static void deliver(const Bytes& payload) {
        if (Terminal::current()->showsStatus()) {
            for (const std::string& line : split(asText(payload), '\n')) Terminal::current()->print(line);
        } else if (const Error error = writeAll(STDOUT_FILENO, payload).error()) {
            return Terminal::current()->fail("cannot write it: " + error.text);
        }
        // A failed write has returned by now, so success means that the bytes were written.
        Program::current().exit(EXIT_SUCCESS);
    }

    // Called when the patience timer fires and when a request falls away. While the timer is armed
    // it does nothing. Afterwards it still waits for requests under way, so a device asked at
    // second 19 may answer at second 25.
    void giveUpUnlessHopeful() {
        if (!patience_.armed() && asked_.empty())
            Terminal::current()->fail(cli::refusal("No device nearby has anything open."));
    }

    const std::vector<ether::DeviceInfo> from_;
    std::optional<SFActivityScanner> scanner_;
    // Empty means that nothing is under way, which decides whether the command may give up.
    std::map<std::string, Request> asked_;  // what each device was last asked for, and has not answered
    int requestCount_ = 0;
    // A script may keep both outputs in one file, which is to hold just the activity.
    Timer hint_{SFMainQueue(), [] {
                    if (isatty(STDERR_FILENO))
                        Terminal::current()->printError("Waiting for something that is open. Press Ctrl-C to end.");
                }};
    Timer patience_{SFMainQueue(), [this] { giveUpUnlessHopeful(); }};
};

}  // namespace

Result<Task> parseActivityTake(Arguments arguments) {
    const Arguments names = TRY(cli::operands(std::move(arguments), 0, 1));
    return Task([name = names.empty() ? std::nullopt : std::optional(names[0])] {
        const auto devices = devicesForHandover(name);
        if (!devices) return Terminal::current()->fail(devices.error());
        const auto taking = std::make_shared<Taking>(*devices);
        Program::current().publish<Taking>(taking);
        taking->start();
    });
}
