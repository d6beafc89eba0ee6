/*
 * Keeps, forwards or drops each listener message as the delegate says, and later hands the kept
 * ones to the target, oldest first. memory_ follows the deque through every push, removal and
 * clearing.
 */
#include "platform/chatterbase/IMInvocationQueue.h"

#include "platform/chatterbase/MessagingLog.h"
#include "platform/values/Binary.h"

namespace {

std::size_t memoryOf(const kondu::Call& invocation) {
    binary::Extent extent;
    for (const Value& argument : invocation.arguments) extent.add(binary::extentOf(argument));
    return extent.memory();
}

}  // namespace

void IMInvocationQueue::receive(kondu::Call invocation) {
    const Option option = delegate ? delegate->optionsForInvocation(*this, invocation) : Option::discard;
    if (option == Option::sendToTarget && target) target->receive(std::move(invocation));
    if (option != Option::keep) return;
    memory_ += memoryOf(invocation);
    invocations_.push_back(std::move(invocation));
    // The newest is already in, so the 1001st pushes out the first, and one that alone exceeds 16
    // MiB empties the queue, itself included.
    while (invocations_.size() > countMax || memory_ > memoryMax)
        warning_log.warning("Too many invocations wait, dropping the oldest: %{public}@", takeOldest().method);
}

kondu::Call IMInvocationQueue::takeOldest() {
    kondu::Call oldest = std::move(invocations_.front());
    invocations_.pop_front();
    memory_ -= memoryOf(oldest);
    return oldest;
}

void IMInvocationQueue::removeAllInvocations() {
    invocations_.clear();
    memory_ = 0;
}

void IMInvocationQueue::invokeAll() {
    // Delegate and target are looked at anew each round, because a delivered message may change
    // them.
    while (!invocations_.empty() && delegate && delegate->shouldInvoke(*this, invocations_.front()) && target)
        target->receive(takeOldest());
}
