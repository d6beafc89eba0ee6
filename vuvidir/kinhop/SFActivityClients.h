#pragma once

#include "vuvidir/Queues.h"
#include "vuvidir/kinhop/KinhopLine.h"
#include "vuvidir/kinhop/SFKinhopProtocols.h"

// The two clients of hand-over. Each lives on its queue, where its delegate and handlers are called, keeps the delegate
// until it ends, and says again what it wants when conveyd has restarted.

// Tells the user's other devices which activity is open here, and hands its payload to those who ask.
class SFActivityAdvertiser {
public:
    explicit SFActivityAdvertiser(std::shared_ptr<SFActivityAdvertiserClient> delegate,
                                  std::shared_ptr<Queue> queue = SFMainQueue());

    std::function<void(const Error&)> errorHandler;  // the device has no hand-over

    // Nine bytes that name the activity; nothing closes it.
    void advertiseAdvertisementPayload(std::optional<Bytes> payload, std::optional<Dictionary> options = {},
                                       kondu::Reply<Error> completion = {});
    std::shared_ptr<SFActivityAdvertiserProtocol> service() const {  // for its questions
        return line_.remote<SFActivityAdvertiserProtocol>();
    }

private:
    std::optional<Bytes> payload_;
    std::optional<Dictionary> options_;
    KinhopLine line_;
};

// Hears what the user's other devices have open, and fetches it.
class SFActivityScanner {
public:
    explicit SFActivityScanner(std::shared_ptr<SFKinvaleScannerClient> delegate,
                               std::shared_ptr<Queue> queue = SFMainQueue());

    std::function<void(const Error&)> errorHandler;  // the device has no hand-over
    Task interruptionHandler;                        // the daemon was lost, and with it the devices that it had found

    void scanForTypes(std::uint64_t types);
    void activityPayloadFromDevice(const SFPeerDevice& device, Bytes advertisementPayload,
                                   std::optional<std::string> command, std::int64_t timeoutSeconds,
                                   kondu::Reply<std::optional<Bytes>, Error> completion);

private:
    std::optional<std::uint64_t> types_;
    KinhopLine line_;
};
