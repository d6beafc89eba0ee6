/*
 * Offers a text to the other devices and hands it over on request until a signal ends it.
 * beginOffer makes sure that some device can take it, gets the lock and publishes the Offer, which
 * owns the advertiser and the OpenActivity that answers for it. Each text gets a new random
 * payload, and a request is served when it names the current one. Lines of standard input are read
 * in the background but opened on the main queue.
 */
#include <fcntl.h>
#include <sys/file.h>

#include <csignal>
#include <iostream>

#include "platform/queues/Signals.h"
#include "platform/settings/Defaults.h"
#include "tools/cli/Terminal.h"
#include "tools/handover/Activity.h"
#include "tools/handover/Commands.h"
#include "vuvidir/kinhop/SFActivityClients.h"

namespace {

constexpr std::size_t activitySizeMax = 512 << 10;  // well within what one message between devices carries

// Plays the app: has at most one activity open, and hands it to whoever asks for its bytes.
struct OpenActivity final : SFActivityAdvertiserClient {
    void activityPayloadForAdvertisementPayload(Bytes wanted, std::optional<std::string>, std::optional<SFPeerDevice>,
                                                PayloadReply reply) override {
        // A device may still ask for a text that has been replaced since. Once the activity is
        // closed the payload is unset, which equals no bytes, so each request is refused.
        if (wanted != advertisementPayload) return reply.fail(activityReplacedError());
        reply(Device::current().random.uuid(), toBytes(text), {});
    }

    // A refusal has no activity's identifier.
    void didSendPayloadForActivityIdentifier(std::optional<Uuid> activity, std::optional<SFPeerDevice> device,
                                             Error error) override {
        if (!activity) return;
        const std::string name = device ? device->name : "A device";
        Terminal::current()->print(error ? "It could not be sent to " + name + "." : name + " has taken it.");
    }

    std::string text;
    std::optional<Bytes> advertisementPayload;  // while it is open; random, so it tells nothing
};

// The daemon advertises one activity, and would take the newer offer's word.
Result<Descriptor> lockOffering() {
    Descriptor lock = TRY(openFile(Device::current().runFolder() / "handover-offer.lock", O_RDWR | O_CREAT));
    // LOCK_NB makes a second offer fail at once instead of waiting. The lock lasts while the
    // descriptor is open, so Offer keeps it; the file that stays behind blocks nobody.
    if (flock(lock.get(), LOCK_EX | LOCK_NB) != 0) return cli::refusal("This device is offering something already.");
    return lock;
}

// Offers until it is told to end, and then stays while the daemon says goodbye.
class Offer {
public:
    Offer(Descriptor lock, Dictionary options) : lock_(std::move(lock)), options_(std::move(options)) {
        advertiser_.errorHandler = failWithoutService;
        for (const int signal : {SIGINT, SIGTERM, SIGHUP})
            signals_.push_back(program_.shared<Signals>()->handle(signal, program_.mainQueue, [this] { end(); }));
    }

    void open(std::string text) {
        // Lines of input can still arrive during the goodbye, and must not open the activity
        // again.
        if (ending_) return;
        // The limit is 512 << 10 = 524288 bytes. A longer text changes nothing, so what was
        // offered before stays open.
        if (text.size() > activitySizeMax) return Terminal::current()->print("That is too long to offer.");
        // Noted now, since the text is moved away before the answer comes.
        const bool closes = text.empty();
        advertise(std::move(text), [closes](const Error& error) {
            if (!error) Terminal::current()->print(closes ? "Closed." : "Offered to your other devices. Ctrl-C ends.");
        });
    }

    void openEachLineOfInput() {
        // getline() blocks, so it must not run on the main queue. sync() makes the reader wait
        // until a line has been opened, which keeps the lines in order and the captured one alive.
        // The end of input ends just the reading: the last line stays on offer.
        program_.background([this] {
            program_.engine.blocking([this] {
                for (std::string line; std::getline(std::cin, line);) program_.mainQueue->sync([&] { open(line); });
            });
        });
    }

private:
    // The payload and the text change before the advertiser is told, so a request for the former
    // bytes no longer fits. An empty text leaves the payload unset, which closes the activity.
    void advertise(std::string text, kondu::Reply<Error> done) {
        std::optional<Bytes>& payload = activity_->advertisementPayload;
        payload.reset();
        if (!text.empty()) payload = program_.device.random.bytes(SFActivityAdvertisementPayloadSize);
        activity_->text = std::move(text);
        advertiser_.advertiseAdvertisementPayload(payload, options_, std::move(done));
    }

    void end() {
        // The first signal withdraws the offer; a second one, during the goodbye, exits at once.
        if (std::exchange(ending_, true)) return program_.exit(EXIT_SUCCESS);
        const auto goodbye = Defaults(sharingPreferencesDomain).real("BluetoothAdvertiseGoodByeDuration").value_or(2);
        advertise("", [this, goodbye](const Error& error) {
            // If the withdrawal failed there is no goodbye to wait for, so the delay is 0.
            // Otherwise it is the preference's value, or 2 seconds without one.
            program_.mainQueue->after(error ? 0s : fromSeconds(goodbye), [this] { program_.exit(EXIT_SUCCESS); });
        });
    }

    Program& program_ = Program::current();
    const Descriptor lock_;
    const Dictionary options_;
    // Declared before the advertiser, which is built from it.
    const std::shared_ptr<OpenActivity> activity_ = std::make_shared<OpenActivity>();
    SFActivityAdvertiser advertiser_{activity_};
    bool ending_ = false;
    std::vector<Subscription> signals_;
};

Result<void> beginOffer(const std::string& text, const Dictionary& options) {
    TRY(devicesForHandover());
    const auto offer = std::make_shared<Offer>(TRY(lockOffering()), options);
    Program::current().publish<Offer>(offer);
    text == "-" ? offer->openEachLineOfInput() : offer->open(text);
    return {};
}

}  // namespace

Result<Task> parseActivityOffer(Arguments arguments) {
    const Dictionary options{{SFActivityAdvertiserOptionFlagCopyPasteKey, takeFlag(arguments, "--copy")},
                             {SFActivityOptionPairedDeviceOnlyKey, takeFlag(arguments, "--paired-only")}};
    const Arguments texts = TRY(cli::operands(std::move(arguments)));
    // An empty text would mean closing, so it cannot begin an offer.
    if (texts.size() != 1 || texts[0].empty()) return cli::misuse();
    return Task([text = texts[0], options] {
        if (const Error error = beginOffer(text, options).error()) Terminal::current()->fail(error);
    });
}
