#pragma once

#include "platform/bluetooth/Advertisement.h"
#include "platform/queues/Queue.h"

namespace bluetooth {

struct ScanFilter {
    std::optional<std::vector<Uuid>> senders;  // Bluetooth identifiers. Nothing: everybody; an empty list: nobody
    // Every repeat is heard. Without, the same bytes are heard once after each start and each coming into reach.
    bool duplicates = false;
    Bytes data;  // the advertisement begins with these bytes ...
    Bytes mask;  // ... or, with a mask, has their bits where that has ones

    static void fields(auto& filter, auto field) {
        field("senders", filter.senders);
        field("duplicates", filter.duplicates);
        field("data", filter.data);
        field("mask", filter.mask);
    }
};

// Hears the advertisements of one kind from near devices, never from its own. From start() until stop() or its
// destruction it scans whenever the device's Bluetooth is on. Lives on its queue; the handlers never run inside a call,
// and may destroy it.
class Scanner {
public:
    using Heard = std::function<void(const Sighting&)>;

    Scanner(std::shared_ptr<Queue> queue, Kind kind, Heard heard, Interruption interrupted = {});
    ~Scanner();

    void start(ScanFilter filter = {});  // also when it runs: begins afresh with this filter
    void stop();
    bool started() const { return running_ != nullptr; }

private:
    struct Running;

    const std::shared_ptr<Queue> queue_;
    const Kind kind_;
    const Heard heard_;
    const Interruption interrupted_;
    std::unique_ptr<Running> running_;
};

}  // namespace bluetooth
