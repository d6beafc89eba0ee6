#pragma once

#include "platform/wifi/PeerRadio.h"

namespace wifi {

// For tests: another radio, whose answers come late, out of order or never. `fate` is asked for each of them, and
// answers its delay, or nothing for one that is lost.
class TestPeerRadio final : public PeerRadio {
public:
    enum class Answer { started, lost, stopped, measured };
    using Fate = std::function<std::optional<Duration>(Answer)>;

    TestPeerRadio(std::shared_ptr<Queue> queue, std::unique_ptr<PeerRadio> radio, Fate fate)
        : queue_(std::move(queue)), radio_(std::move(radio)), fate_(std::move(fate)) {}

    int ZPLKDeviceStartNetwork(const Dictionary& linkInfo, LinkHandlers handlers) override {
        return radio_->ZPLKDeviceStartNetwork(
            linkInfo, {atMercy(Answer::started, handlers.started), atMercy(Answer::lost, handlers.lost)});
    }

    int ZPLKDeviceStopNetwork(Network network, std::function<void(int)> stopped) override {
        return radio_->ZPLKDeviceStopNetwork(network, atMercy(Answer::stopped, stopped));
    }

    void startAnsweringPeers(const RangingPeer& peer) override { radio_->startAnsweringPeers(peer); }
    void stopAnsweringPeers() override { radio_->stopAnsweringPeers(); }

    void measurePeers(const RangingPeer& peer, Duration timeout, RangingCompletion completion) override {
        radio_->measurePeers(peer, timeout, atMercy(Answer::measured, completion));
    }

private:
    template <class Handler>
    Handler atMercy(Answer answer, Handler handler) {
        return [queue = queue_, fate = fate_, answer, handler](auto... arguments) {
            if (const std::optional<Duration> delay = fate(answer))
                queue->after(*delay, [=] { handler(arguments...); });
        };
    }

    const std::shared_ptr<Queue> queue_;
    const std::unique_ptr<PeerRadio> radio_;
    const Fate fate_;
};

}  // namespace wifi
