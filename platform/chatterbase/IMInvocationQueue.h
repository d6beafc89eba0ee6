#pragma once

#include <deque>

#include "platform/kondu/Call.h"

// Holds listener messages until there is somebody to hear them. Its delegate decides about each, and sets the target.
// Lives on the main queue.
class IMInvocationQueue final : public kondu::Target {
public:
    enum class Option { discard = 0, keep = 1, sendToTarget = 16 };

    struct Delegate {
        virtual ~Delegate() = default;
        virtual Option optionsForInvocation(IMInvocationQueue& queue, const kondu::Call& invocation) = 0;
        virtual bool shouldInvoke(IMInvocationQueue& queue, const kondu::Call& invocation) = 0;
    };

    static constexpr std::size_t countMax = 1000, memoryMax = 16 << 20;  // beyond either the oldest go

    void receive(kondu::Call invocation) override;  // without a delegate it is dropped
    void invokeAll();                               // in order, until the delegate says no
    void removeAllInvocations();
    std::size_t count() const { return invocations_.size(); }

    Delegate* delegate = nullptr;
    std::shared_ptr<kondu::Target> target;

private:
    kondu::Call takeOldest();

    std::deque<kondu::Call> invocations_;
    std::size_t memory_ = 0;  // of their arguments
};
