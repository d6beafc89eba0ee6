#pragma once

#include <set>

#include "platform/bluetooth/ServiceRadio.h"

// Scans for the advertisements by which senders wake receivers, for as long as it exists. Lives on the main queue.
class WakeScanner final : private ServiceRadioDelegate {
public:
    // Gets the short hashes of the sender's addresses and numbers. May destroy the scanner.
    using Heard = std::function<void(ByteView hashes)>;

    explicit WakeScanner(Heard heard) : heard_(std::move(heard)) {}

    RadioState state() const { return proximity_.state(); }
    const std::set<std::string>& discoveredHashes() const { return discoveredHashes_; }  // hexadecimal; bounded

private:
    void zplkDidUpdateState() override;
    void foundDevice(const Bytes& advertisement, int rssi) override;
    void failedToStartScanning(const Error& error) override;

    const Heard heard_;
    std::set<std::string> discoveredHashes_;
    ServiceRadio proximity_{*this};
};
