/*
 * Scans for what other devices have open and prints each change, or with --once a single list. The
 * scanner calls ActivityNews, which remembers the last advertisement of each device and speaks
 * when the payload differs. ActivityListing ties the two to the interrupt handling, and is
 * published to the program because it has to outlive the task. devicesForHandover is asked
 * beforehand for its refusals alone; its list does not filter what the scanner hears.
 */
#include <map>

#include "platform/queues/Program.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"
#include "tools/handover/Activity.h"
#include "tools/handover/Commands.h"
#include "vuvidir/kinhop/SFActivityClients.h"

namespace {

// Tells each change once, although the daemon may repeat itself; or nothing, until it is asked for all.
class ActivityNews final : public SFKinvaleScannerClient {
public:
    ActivityNews(bool onlyCopied, bool silent) : onlyCopied_(onlyCopied), silent_(silent) {}

    OneLook::Lines present() const {
        OneLook::Lines lines;
        for (const auto& [identifier, heard] : shown_)
            if (heard.advertisementPayload) lines.push_back(openText(heard));
        return lines;
    }

    void receivedAdvertisement(SFActivityAdvertisement heard) override {
        // With --copy, anything not marked as copied counts as nothing open. A device that goes
        // from copied text to another activity is thus told as having closed it.
        if (onlyCopied_ && !SFActivityOptionIsSet(heard.options, SFActivityAdvertiserOptionFlagCopyPasteKey))
            heard.advertisementPayload.reset();
        const auto known = shown_.find(heard.device.uniqueID);
        // An unknown device counts as one with nothing open, so a first advertisement without a
        // payload is neither told nor kept, and losing that device later is silent too.
        if (heard.advertisementPayload == (known == shown_.end() ? std::nullopt : known->second.advertisementPayload))
            return;
        tell(heard.advertisementPayload ? openText(heard) : heard.device.name + " has closed it");
        shown_[heard.device.uniqueID] = heard;
    }

    // The device comes by value, which loseAll relies on: it passes one out of shown_, and that
    // entry is erased before the name is used.
    void lostDeviceWithDevice(SFPeerDevice device) override {
        if (shown_.erase(device.uniqueID)) tell(device.name + " has gone");
    }

    void loseAll() {
        while (!shown_.empty()) lostDeviceWithDevice(shown_.begin()->second.device);
    }

private:
    static std::string openText(const SFActivityAdvertisement& heard) {
        return heard.device.name + " has something open";
    }
    void tell(const std::string& news) const {
        if (!silent_) printNews(news);
    }

    const bool onlyCopied_, silent_;
    std::map<std::string, SFActivityAdvertisement> shown_;
};

struct ActivityListing {
    ActivityListing(bool onlyCopied, bool once) : news(std::make_shared<ActivityNews>(onlyCopied, once)) {
        scanner.errorHandler = failWithoutService;
        // What was heard before an interruption may no longer hold. With the map emptied, a device
        // that is heard again is told as new.
        scanner.interruptionHandler = [this] { news->loseAll(); };
        scanner.scanForTypes(onlyCopied ? SFActivityScanTypeCopyPaste : SFActivityScanTypeKinhop);
        if (once)
            look.emplace([this] { return news->present(); }, "No other device has anything open.");
        else
            Terminal::current()->print("Looking at your other devices. Press Ctrl-C to end.");
    }

    // Declared before the scanner, which is built from it.
    const std::shared_ptr<ActivityNews> news;
    SFActivityScanner scanner{news};
    std::optional<OneLook> look;
    const Subscription interrupt = endWellOnInterrupt();
};

}  // namespace

Result<Task> parseActivityList(Arguments arguments) {
    const bool onlyCopied = takeFlag(arguments, "--copy"), once = takeFlag(arguments, "--once");
    TRY(cli::operands(arguments, 0));
    return Task([onlyCopied, once] {
        if (const Error error = devicesForHandover().error()) return Terminal::current()->fail(error);
        Program::current().publish<ActivityListing>(std::make_shared<ActivityListing>(onlyCopied, once));
    });
}
