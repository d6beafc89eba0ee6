#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/values/Result.h"
#include "platform/values/Value.h"

// What a sender takes from a receiver's answer: only known keys, and only values of their type. A key that the answer
// lacks comes with null; one whose value is of another type is logged and left out.

inline constexpr std::size_t discoverAnswerSizeMax = 64 << 10;  // a record, a few capabilities and two names

// Any stranger can answer, and a long body takes its time. So each unfolds on a queue of its own, one after the other.
// `done` comes on the queue of the caller, unless the subscription has ended.
using AnswerUnfolded = std::function<void(const Result<Dictionary>&)>;
Subscription unfoldDiscoverAnswer(Bytes body, AnswerUnfolded done);
Subscription unfoldAskAnswer(Bytes body, AnswerUnfolded done);
