#pragma once

#include "platform/chatterbase/MessagingLog.h"
#include "platform/values/Result.h"

inline constexpr Log chatter_log{"Chatterhub"};

// What the store has answered; where it has failed, that is logged and the answer is empty.
template <class T>
T orEmpty(Result<T> result) {
    if (!result) chatter_log.error("The message store has failed: %{public}@", result.error());
    if constexpr (!std::is_void_v<T>) return std::move(result).valueOr({});
}

inline bool succeeded(const auto& result) {
    orEmpty(Result<void>(result.error()));
    return static_cast<bool>(result);
}
