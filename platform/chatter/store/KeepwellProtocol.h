#pragma once

// The store as a service, for programs that do not open its file. A request names one of these fixed queries under
// "request"; docs/inside/messaging-daemon.md has their keys.
namespace keepwell {

inline constexpr const char* serviceName = "com.velmar.chatterstore.Keepwell";
inline constexpr const char* greatestRow = "greatestRow";
inline constexpr const char* messagesBetweenRows = "messagesBetweenRows";
inline constexpr const char* storeMessage = "storeMessage";

}  // namespace keepwell
