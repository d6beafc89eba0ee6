#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/bluetooth/LinkMessages.h"

namespace etherd {

// Joins those who ask for a link to the listeners of near devices, and carries their packets for as long as they are
// near.
class LinkService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::link;
    // With the window, these bound what others can make a device's line hold.
    static constexpr std::size_t linksToDeviceMax = 256, linksFromOneDeviceMax = 32;

    explicit LinkService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void caughtUp(Caller&) override { openWaiting(); }
    void layoutChanged() override;

    std::size_t linkCount() const { return links_.size() + waiting_.size(); }  // with those that are asked for

private:
    struct Listener {
        Caller* caller;
        std::string port;
    };
    struct Waiting : ether::link::Connect {
        Caller* caller;
    };
    struct End {
        Caller* caller;
        std::size_t underWay = 0;  // packets from here that the other end has not taken
    };
    struct Link {
        End asker, listener;
        std::string port;
        bool encrypted;
    };

    void openWaiting();
    bool tryToOpen(const Waiting& waiting);
    int obstacleFor(const Waiting& waiting, const DeviceID& called) const;
    bool mayEncrypt(const DeviceID& a, const DeviceID& b) const;
    void handle(ether::link::Number number, End& from, End& to, const Frame& frame);
    void end(ether::link::Number number, int code, const Caller* except = nullptr);

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, Listener, std::greater<>> listeners_;  // the newest first
    std::map<std::uint64_t, Waiting> waiting_;
    std::map<ether::link::Number, Link> links_;
    ether::link::Number lastLink_ = 0;
};

}  // namespace etherd
