#include <map>

#include "platform/queues/Program.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"
#include "tools/handover/Activity.h"
#include "tools/handover/Commands.h"
#include "vuvidir/kinhop/SFActivityClients.h"

namespace {

// Tells each change once, although the daemon may repeat itself.
class ActivityNews final : public SFKinvaleScannerClient {
public:
    explicit ActivityNews(bool onlyCopied) : onlyCopied_(onlyCopied) {}

    void receivedAdvertisement(SFActivityAdvertisement heard) override {
        if (onlyCopied_ && !SFActivityOptionIsSet(heard.options, SFActivityAdvertiserOptionFlagCopyPasteKey))
            heard.advertisementPayload.reset();
        const auto known = shown_.find(heard.device.uniqueID);
        if (heard.advertisementPayload == (known == shown_.end() ? std::nullopt : known->second.advertisementPayload))
            return;
        printNews(heard.device.name + (heard.advertisementPayload ? " has something open" : " has closed it"));
        shown_[heard.device.uniqueID] = heard;
    }

    void lostDeviceWithDevice(SFPeerDevice device) override {
        if (shown_.erase(device.uniqueID)) printNews(device.name + " has gone");
    }

    void loseAll() {
        while (!shown_.empty()) lostDeviceWithDevice(shown_.begin()->second.device);
    }

private:
    const bool onlyCopied_;
    std::map<std::string, SFActivityAdvertisement> shown_;
};

struct ActivityListing {
    explicit ActivityListing(bool onlyCopied) : news(std::make_shared<ActivityNews>(onlyCopied)) {
        scanner.errorHandler = failWithoutService;
        scanner.interruptionHandler = [this] { news->loseAll(); };
        scanner.scanForTypes(onlyCopied ? SFActivityScanTypeCopyPaste : SFActivityScanTypeKinhop);
        Terminal::current()->print("Looking at your other devices. Press Ctrl-C to end.");
    }

    const std::shared_ptr<ActivityNews> news;
    SFActivityScanner scanner{news};
    const Subscription interrupt = endWellOnInterrupt();
};

}  // namespace

Result<Task> parseActivityList(Arguments arguments) {
    const bool onlyCopied = takeFlag(arguments, "--copy");
    TRY(cli::operands(arguments, 0));
    return Task([onlyCopied] {
        if (const Error error = devicesForHandover().error()) return Terminal::current()->fail(error);
        Program::current().publish<ActivityListing>(std::make_shared<ActivityListing>(onlyCopied));
    });
}
