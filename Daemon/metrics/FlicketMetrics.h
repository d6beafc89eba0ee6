#pragma once

#include "platform/values/Files.h"

// The metrics of file beaming. The loggers keep no state, work on any queue of the daemon and never fail. A missing
// text is an absent field in a record, and "" on the dashboard.

// Counters.
inline constexpr std::string_view kSDSenderSucceeded = "com.velmar.flicket.transfer.sender.succeeded";
inline constexpr std::string_view kSDReceiverSucceeded = "com.velmar.flicket.transfer.receiver.succeeded";
inline constexpr std::string_view kSDSenderFailed = "com.velmar.flicket.transfer.sender.failed";
inline constexpr std::string_view kSDReceiverFailed = "com.velmar.flicket.transfer.receiver.failed";
inline constexpr std::string_view kSDSenderErrorPrefix = "com.velmar.flicket.transfer.sender.error.";
inline constexpr std::string_view kSDReceiverErrorPrefix = "com.velmar.flicket.transfer.receiver.error.";
inline constexpr std::string_view kSDSenderBundleIDPrefix = "com.velmar.flicket.transfer.sender.id.";
inline constexpr std::string_view kSDReceiverBundleIDPrefix = "com.velmar.flicket.transfer.receiver.id.";
inline constexpr std::string_view kSDTransferNumberOfFiles = "com.velmar.flicket.transfer.numberoffiles";
inline constexpr std::string_view kSDTransferTypePrefix = "com.velmar.flicket.transfer.type.";

// Distributions.
inline constexpr std::string_view kSDTransferThroughput = "com.velmar.flicket.transfer.throughput";
inline constexpr std::string_view kSDTimeToFirstDiscovery = "com.velmar.flicket.discovery.timetofirst";
inline constexpr std::string_view kSDMaxServicesDiscovered = "com.velmar.flicket.discovery.maxservices";
inline constexpr std::string_view kSDDiscoverabilityLevel = "com.velmar.flicket.discovery.level";

// Only clients whose bundle identifier begins so are counted by name.
inline constexpr std::string_view kSDVelmarBundleIDPrefix = "com.velmar.";

// The power event, its subevents and their states.
inline constexpr const char* kSDPowerEventNameFlicket = "Flicket";
inline constexpr const char* kSDPowerEventHallonetBrowse = "HallonetBrowse";
inline constexpr const char* kSDPowerEventHallonetAdvertise = "HallonetAdvertise";
inline constexpr const char* kSDPowerEventBluetoothScanning = "BluetoothScanning";
inline constexpr const char* kSDPowerEventBluetoothAdvertise = "BluetoothAdvertise";
inline constexpr const char* kSDPowerStateStart = "Start";
inline constexpr const char* kSDPowerStateStop = "Stop";

enum class TransferSide { receiver, sender };

// `model` is that of the other device.
void logFileTransferSucceeded(const std::optional<std::string>& bundleID, const std::optional<std::string>& model,
                              TransferSide side, bool legacy, double bytesPerSecond);
void logFileTransferFailed(const std::optional<std::string>& bundleID, const std::optional<std::string>& model,
                           TransferSide side, const Error& error, bool legacy);
void logFilesTransferredCount(TransferSide side, std::int32_t count);
void logFileTransferTypes(const std::vector<Path>& files);

// How long the receiving server served.
void logTimeSpentInFlicket(double seconds);

struct FlicketPeerDiscoveredInfo {
    std::optional<std::string> sessionID, browserID, modelName;
    bool verifiable = false;
    std::uint32_t zplkVersion = 0, platform = 0;
    std::int32_t rssi = 0;
    double bluetoothSeconds = 0, serviceSeconds = 0, txtRecordSeconds = 0, resolveSeconds = 0;
    double tcpSeconds = 0, tlsSeconds = 0, identityQuerySeconds = 0, totalSeconds = 0;
};
// Always a record; on the dashboard one time in ten.
void logFlicketPeerDiscoveredInfo(const FlicketPeerDiscoveredInfo& peer);

struct FlicketSessionInfo {
    std::optional<std::string> sessionID, browserID, bundleID;
    std::uint64_t startMs = 0;  // since boot
    std::int32_t maxPeers = 0, totalPeers = 0, transfersStarted = 0, transfersCompleted = 0;
    double durationSeconds = 0;
    double firstDiscoverySeconds = -1;  // -1: no peer was found
    bool legacy = false;
    std::int32_t discoverabilityLevel = 0;
};
void logFlicketSessionInfo(const FlicketSessionInfo& session);

void logShareSheetActivityType(const std::optional<std::string>& sessionID,
                               const std::optional<std::string>& activityType);

// `identifier` and `processID` are those of the client; 0 is no process.
void logFlicketPowerEvent(const std::optional<std::string>& subevent, const std::optional<std::string>& state,
                          const std::optional<std::string>& identifier, std::int32_t processID);

// Reports the interface that beaming runs on.
void logFlicketInterfaceFailure(bool disableZPLK);
