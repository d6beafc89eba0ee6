#include "platform/chatterbase/IMInvocationQueue.h"

#include "platform/chatterbase/MessagingLog.h"

void IMInvocationQueue::receive(kondu::Call invocation) {
    const Option option = delegate ? delegate->optionsForInvocation(*this, invocation) : Option::discard;
    if (option == Option::sendToTarget && target) target->receive(std::move(invocation));
    if (option != Option::keep) return;
    if (invocations_.size() == countMax) {
        warning_log.warning("Too many invocations wait, dropping the oldest: %{public}@", invocations_.front().method);
        invocations_.pop_front();
    }
    invocations_.push_back(std::move(invocation));
}

void IMInvocationQueue::invokeAll() {
    while (!invocations_.empty() && delegate && delegate->shouldInvoke(*this, invocations_.front()) && target) {
        kondu::Call invocation = std::move(invocations_.front());
        invocations_.pop_front();
        target->receive(std::move(invocation));
    }
}
