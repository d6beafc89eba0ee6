#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// Does the work on another queue, and calls `answered` with the result on the running one. Once the subscription has
// ended, which is for that queue too, nothing is called any more, and work that has not begun is dropped with all that
// it holds.
template <class Work, class Answered>
Subscription askWorker(Queue& worker, Work work, Answered answered) {
    const auto question = std::make_shared<Work>(std::move(work));
    // Apart from the question, which the worker may still hold while its answer arrives.
    const auto asker = std::make_shared<Answered>(std::move(answered));
    worker.async([weakQuestion = std::weak_ptr(question), weakAsker = std::weak_ptr(asker),
                  home = Queue::current()->shared_from_this()] {
        const auto held = weakQuestion.lock();
        if (!held) return;
        home->async([weakAsker, answer = (*held)()] {
            if (const auto waiting = weakAsker.lock()) (*waiting)(answer);
        });
    });
    return Subscription([question, asker] {});
}
