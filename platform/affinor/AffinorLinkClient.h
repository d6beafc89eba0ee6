#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Error.h"

// A destination: the client's destination device. Any other is the `identifier` of a device.
inline constexpr std::string_view AffinorDestinationIdentifierDirectPeer = "direct-peer";

// Asks a speaker to make itself known. The request is empty.
inline constexpr std::string_view AffinorRequestIDIdentify = "com.velmar.affinor.identify";

inline constexpr std::string_view AffinorOptionTimeoutSeconds = "timeoutSeconds";  // of a request; 10 by default
// The neighbourhood puts these into the options of requests and responses, whatever the sender said.
inline constexpr std::string_view AffinorOptionSenderQDNDeviceID = "senderQDN", AffinorOptionXID = "xid",
                                  AffinorOptionDataLinkType = "dataLinkType";

inline constexpr int AffinorDataLinkTypeBLE = 1, AffinorDataLinkTypeWiFi = 6;
inline constexpr std::uint64_t AffinorControlFlagForceBLE = 0x100;  // the other flags change nothing

inline constexpr std::size_t AffinorMessageSizeMax = 1 << 20;

// Codes of osStatusDomain with which a request ends, beside the responder's own errors.
enum AffinorStatus : int {
    AffinorStatusNotActivated = -6709,
    AffinorStatusNoHandler = -6714,
    AffinorStatusTimedOut = -6722,
    AffinorStatusCancelled = -6723,  // the client was invalidated
    AffinorStatusTooLarge = -6743,
    AffinorStatusUnreachable = -6753,  // the device is out of reach, or went out of it
    AffinorStatusBusy = -6764,         // too many requests are unanswered
};

// One of the user's other devices, as it was when it was reported.
struct AffinorDevice {
    std::string identifier, qdnDeviceIdentifier;  // both its `device-id`
    std::string effectiveIdentifier;              // its Bluetooth identifier as text
    std::string name, model;
    std::optional<Uuid> dwelloraIdentifier;

    std::string description() const;
    bool operator==(const AffinorDevice&) const = default;
    static void fields(auto& device, auto field) {
        field("identifier", device.identifier);
        field("qdn-identifier", device.qdnDeviceIdentifier);
        field("effective-identifier", device.effectiveIdentifier);
        field("name", device.name);
        field("model", device.model);
        field("dwellora-identifier", device.dwelloraIdentifier);
    }
};

class AffinorSession;

// Requests and responses between the user's own devices while they are local; nothing is stored. Lives on its queue,
// and is set up before it is activated. Callbacks never come inside a call, and may destroy the client. Destroying it
// ends it without any further callback.
class AffinorLinkClient {
public:
    using Completion = std::function<void(const Error&)>;
    using DeviceHandler = std::function<void(const AffinorDevice&)>;
    using ResponseHandler =
        std::function<void(std::optional<Dictionary> response, Dictionary options, const Error& error)>;
    // `respond` is for any thread. Its first call counts; if it is never called, nothing is sent.
    using RequestHandler = std::function<void(Dictionary request, Dictionary options, ResponseHandler respond)>;

    explicit AffinorLinkClient(std::shared_ptr<Queue> queue = nullptr);  // by default the main queue
    ~AffinorLinkClient();

    std::uint64_t controlFlags = 0;
    void setDestinationDevice(AffinorDevice device);

    void setDeviceFoundHandler(DeviceHandler handler);
    void setDeviceChangedHandler(DeviceHandler handler);
    void setDeviceLostHandler(DeviceHandler handler);
    // The neighbourhood was lost, and with it the devices and the requests. The client comes back by itself.
    void setInterruptionHandler(Task handler);
    void setInvalidationHandler(Task handler);  // only after invalidate(), once, as the last callback

    // Of all clients of a device, the one that registered an identifier last gets its requests.
    void registerRequestID(std::string_view requestID, Dictionary options, RequestHandler handler);

    // Completes when activeDevices is filled; without an account, or without a neighbourhood, it is empty until then.
    void activateWithCompletion(Completion completion);
    void invalidate();  // open requests end with AffinorStatusCancelled

    // The own devices that are local and have an activated client, in a stable order.
    const std::vector<AffinorDevice>& activeDevices() const;

    // The response handler runs exactly once.
    void sendRequestID(std::string_view requestID, Dictionary request, std::string_view destinationID,
                       Dictionary options, ResponseHandler responseHandler);

    std::string description() const;

private:
    const std::shared_ptr<AffinorSession> session_;
};
