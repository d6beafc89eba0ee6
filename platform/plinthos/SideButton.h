#pragma once

#include "platform/kondu/Interface.h"
#include "platform/queues/Lifetime.h"

// The hardware-button and biometrics services of the home process, for programs with plinthos::buttonsEntitlement.
// What is taken here lasts until its subscription ends, or the program, or the home process.

inline constexpr int PLSSideButtonKind = 2;

struct PLSHardwareButtonEventConsumer {
    virtual ~PLSHardwareButtonEventConsumer() = default;
    virtual void consumeDoublePressUpForButtonKind(int kind) = 0;
};

// A press goes to the consumer of the highest priority, and among equals to the newest. The consumer outlives the
// subscription. On the main queue.
Subscription PLSBeginConsumingPresses(int buttonKind, PLSHardwareButtonEventConsumer& consumer, int priority);

// Keeps a double press from making the system's own wallet ready to pay. For any queue; the completion comes later, on
// the main queue, and its assertion is empty when none was given.
void acquireWalletPreArmSuppressionAssertionForReason(std::string reason, std::function<void(Subscription)> completion);

namespace plinthos {

// One thing for each connection.
struct ButtonRequests {
    static constexpr const char* service = "com.velmar.plinthos.buttons";

    virtual ~ButtonRequests() = default;
    virtual void consumePresses(int buttonKind, int priority) = 0;  // the connection exports a ButtonObserver
    virtual void suppressWalletPreArm(std::string reason, kondu::Reply<Error> reply) = 0;
};

struct ButtonObserver {
    virtual ~ButtonObserver() = default;
    virtual void pressedTwice(int buttonKind, kondu::Reply<Error> handled) = 0;
};

}  // namespace plinthos

template <>
const kondu::Interface& kondu::interfaceOf<plinthos::ButtonRequests>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::ButtonObserver>();
