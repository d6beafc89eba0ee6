#pragma once

#include "platform/values/Value.h"

// What notewaved and its clients say to each other. docs/inside/kondu.md describes it.
namespace note {

inline constexpr std::string_view serviceName = "com.velmar.notewaved.system";
inline constexpr std::string_view anyName = "com.velmar.notewaved.any-name";
inline constexpr std::string_view anyObject = "com.velmar.notewaved.any-object";
inline constexpr std::uint64_t version = 1;

namespace key {
inline constexpr std::string_view method = "method", version = "version", name = "name", object = "object",
                                  options = "options", userInfo = "userinfo", token = "token", tokens = "tokens",
                                  processName = "pn";
}

namespace method {
inline constexpr std::string_view post = "post", add = "register", remove = "unregister", suspend = "suspend",
                                  unsuspend = "unsuspend", deliver = "post_token";
// The daemon does nothing for these.
inline constexpr std::string_view postAll = "post_all", ping = "ping";
}  // namespace method

namespace postOption {
inline constexpr std::uint64_t deliverImmediately = 1, postToAllSessions = 2;
}

namespace registrationOption {
inline constexpr std::uint64_t immediate = 1, drop = 2, coalesce = 4, hold = 8;
}

Dictionary makeMessage(std::string_view method);

// User info may hold nothing else: booleans, numbers, texts, bytes, dates, and arrays and dictionaries of these.
bool isPropertyListValue(const Value& value);

}  // namespace note
