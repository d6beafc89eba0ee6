#pragma once

#include <deque>
#include <map>

#include "platform/bluetooth/Scanner.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/nearby/SFBLEDevice.h"

// One scan for each type that somebody asks for, with the devices that it has heard lately. It has no timer: who has
// fallen silent is found out at the next sighting. Lives on the agent's queue.
class SharedScans {
public:
    static constexpr std::size_t devicesMax = 256;  // of one type; the weakest gives way
    static constexpr Duration silenceMax = 10s;

    // The handlers neither join nor leave.
    struct Asker {
        std::string purpose;
        std::optional<std::vector<Uuid>> senders;  // it need not hear others, but may
        std::function<void(const SFBLEDevice&)> sighted;
        std::function<void(const Uuid&)> displaced;
    };

    explicit SharedScans(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    Subscription join(bluetooth::Kind type, Asker asker);                // all who advertise are heard at once
    std::vector<SFBLEDevice> sightingsOf(const Uuid& identifier) const;  // the latest of each type, unless it is silent
    std::string state() const;

private:
    struct Heard {
        SFBLEDevice latest;
        Instant time;
        std::deque<int> signals;
    };
    struct Scan {
        std::unique_ptr<bluetooth::Scanner> scanner;
        bluetooth::ScanFilter filter;
        std::map<std::uint64_t, Asker> askers;
        std::map<Uuid, Heard> devices;
    };

    static bluetooth::ScanFilter filterFor(const Scan& scan);
    void leave(bluetooth::Kind type, std::uint64_t number);
    void heard(bluetooth::Kind type, const bluetooth::Sighting& sighting);
    bool makeRoom(Scan& scan, int rssi);
    bool isSilent(const Heard& device) const;

    const std::shared_ptr<Queue> queue_;
    std::map<bluetooth::Kind, Scan> scans_;
    std::uint64_t lastAsker_ = 0;
    Lifetime lifetime_;
};
