/*
 * Holds the latest order for the air and sends it both when it is stated and on each new
 * connection, so its owner need not start again after a loss.
 */
#pragma once

#include "platform/bluetooth/AirMessages.h"
#include "platform/ether/Client.h"

namespace bluetooth {

// A channel to the air that says its latest message again after each loss of the neighbourhood. Lives on its queue.
template <ether::Message Order>
class StandingOrder {
public:
    StandingOrder(std::shared_ptr<Queue> queue, Interruption interrupted,
                  std::function<void(const ether::Frame&)> received = {})
        : client_(ether::ServiceID::air, std::move(queue),
                  {.connected =
                       [this] {
                           wasConnected_ = true;
                           client_.send(order_);
                       },
                   .received = std::move(received),
                   .lost =
                       [this, interrupted = std::move(interrupted)](const Error& error) {
                           // A connection that had stood is reported as connectionReset; a try
                           // that never got through keeps its own error. Clearing the flag makes
                           // one loss count as a reset once, however many tries fail after it.
                           const bool cutOff = std::exchange(wasConnected_, false);
                           if (interrupted) interrupted(cutOff ? posixError(posix::connectionReset) : error);
                       }}) {}

    const Order& order() const { return order_; }
    void state(Order order) {
        order_ = std::move(order);
        client_.send(order_);
    }

private:
    Order order_;
    bool wasConnected_ = false;
    // Last, because its handlers use the members above, which must outlive it.
    ether::Client client_;
};

}  // namespace bluetooth
