#pragma once

#include "Daemon/kinhop/SDActivityEncryptionManager.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/values/Result.h"

enum class ReceivedVia { scanning, push };  // what is pushed comes in its plain form

// What is known of one other device's advertisements. It drops repeats and replays, decrypts, and asks the device for
// its key when the one at hand does not do. Lives on the main queue.
class SDActivityDeviceRecord {
public:
    // Runs at most once, and not for a repeat or a replay.
    using Handler = std::function<void(const Result<SFActivityAdvertisement>&)>;

    SDActivityDeviceRecord(QDNDevice device, SDActivityEncryptionManager& keys)
        : qdnDevice(std::move(device)), keys_(keys) {}

    void updateWithRawAdvertisementData(const Bytes& raw, ReceivedVia via, const Handler& handler);
    SFActivityAdvertisement clientAdvertisement() const;
    bool isMeantForThisDevice() const;  // not if it is only for the device that its sender is paired with
    std::string description() const;

    QDNDevice qdnDevice;
    bool deviceTracked = false;               // reported found, and not yet lost
    bool disableDuplicateFilterOnce = false;  // the last advertisement counts as new, once

private:
    using Key = SDActivityEncryptionManager::DecryptionKey;
    enum class Attempt { first, withNewKey };

    void open(const Bytes& raw, Attempt attempt, const Handler& handler);
    void requestKey(const Bytes& raw, const Key& held, const Handler& handler);
    void accept(const SDActivityAdvertisement& advertisement);
    Key decryptionKey();  // forgets the last advertisement if that was of another key
    void forgetAdvertisement();
    std::uint16_t lastCounter();

    SDActivityEncryptionManager& keys_;
    std::optional<Date> lastReceivedAdvertisementDate_;
    std::optional<Bytes> lastRawAdvertisementData_;
    std::optional<Instant> asksAgainAt_;  // the last request for its key failed; a repeat after this counts as new
    std::optional<Uuid> lastUsedKeyIdentifier_;
    std::optional<SDActivityAdvertisement> lastAdvertisementData_;  // the last that was accepted, in the clear
    // Never a push's: that is not sealed, and must neither let old advertisements in nor keep new ones out.
    std::optional<std::uint16_t> lastOpenedCounter_;
    Lifetime lifetime_;
};
