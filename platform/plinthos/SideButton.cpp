/*
 * Takes button presses and holds off the wallet's pre-arm, each over a connection of its own. The
 * returned subscription holds that connection, and ending it invalidates the connection, which
 * gives back what was taken.
 */
#include "platform/plinthos/SideButton.h"

#include "platform/kondu/Proxy.h"
#include "platform/plinthos/Guest.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Program.h"

KONDU_INTERFACE(plinthos::ButtonRequests, "com.velmar.plinthos.buttons", (consumePresses), (suppressWalletPreArm))
KONDU_INTERFACE(plinthos::ButtonObserver, "com.velmar.plinthos.button-observer", (pressedTwice))

namespace {

struct PressRelay final : plinthos::ButtonObserver {
    // The reply is sent even when the consumer is already gone, and only after the consumer has
    // been called.
    void pressedTwice(int buttonKind, kondu::Reply<Error> handled) override {
        if (consumer) consumer->consumeDoublePressUpForButtonKind(buttonKind);
        plinthos::afterThisTurn([handled] { handled({}); });
    }

    PLSHardwareButtonEventConsumer* consumer = nullptr;
};

std::shared_ptr<kondu::Connection> connectToButtons() {
    return plinthos::connectOnce(plinthos::ButtonRequests::service, Program::current().mainQueue);
}

}  // namespace

Subscription PLSBeginConsumingPresses(int buttonKind, PLSHardwareButtonEventConsumer& consumer, int priority) {
    const auto relay = std::make_shared<PressRelay>();
    relay->consumer = &consumer;
    const auto connection = connectToButtons();
    // The observer is exported before the request, so that it is in place when the first press
    // comes.
    connection->exportObject<plinthos::ButtonObserver>(relay);
    connection->remote<plinthos::ButtonRequests>()->consumePresses(buttonKind, priority);
    return Subscription([connection, relay] {
        // Cleared first, because the consumer need not live longer than the subscription, while
        // the connection may still hold the relay.
        relay->consumer = nullptr;
        connection->invalidate();
    });
}

void acquireWalletPreArmSuppressionAssertionForReason(std::string reason,
                                                      std::function<void(Subscription)> completion) {
    const auto connection = connectToButtons();
    // The reply holds the connection until the answer comes; on success the subscription takes it
    // over, on an error nothing keeps it here.
    connection->remote<plinthos::ButtonRequests>()->suppressWalletPreArm(
        std::move(reason), [connection, completion = std::move(completion)](const Error& error) {
            if (error) home_log.error("The wallet's pre-arm is not suppressed: %{public}@", error);
            completion(error ? Subscription() : Subscription([connection] { connection->invalidate(); }));
        });
}
