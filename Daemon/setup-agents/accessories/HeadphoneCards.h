#pragma once

#include "Daemon/setup-agents/CardSlot.h"
#include "vuvidir/nearby/SFDevice.h"

// The two cards for headphones. Each start replaces the card of its kind, and answers why none has come. Lives on the
// agent's queue.
class HeadphoneCards {
public:
    enum class Pairing { ask, startAtOnce, repair };

    explicit HeadphoneCards(const std::shared_ptr<Queue>& queue);

    Error startPairingUI(const SFDevice& device, Pairing pairing);
    Error startStatusUI(const SFDevice& device);  // also for buds of different pairs

    bool showsPairing() const { return pairingSlot_.showing(); }
    bool showsStatus() const { return statusSlot_.showing(); }
    bool showing() const { return showsPairing() || showsStatus(); }
    void invalidate();

private:
    CardSlot pairingSlot_, statusSlot_;
};

bool isSupportedHeadphones(const SFDevice& device);
