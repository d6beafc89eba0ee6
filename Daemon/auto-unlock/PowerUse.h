#pragma once

#include <memory>

#include "platform/values/Uuid.h"

class SystemActivityAssertion;

// What auto-unlock costs a battery: the events of the power log, and keeping the device awake.

enum class JoulebookEventType { attempt = 1, trigger = 2 };

inline constexpr std::string_view SDAutoUnlockJoulebookStateKey = "State",
                                  SDAutoUnlockJoulebookDeviceIDKey = "DeviceID";
inline constexpr std::string_view SDAutoUnlockJoulebookStateStart = "Start", SDAutoUnlockJoulebookStateEnd = "End";

std::string SDAutoUnlockJoulebookEventForType(JoulebookEventType type);
void logAutoUnlockPowerEvent(JoulebookEventType type, std::string_view state, const std::optional<Uuid>& peer);

// Nothing when the device is falling asleep all the same. The purpose is for the log.
std::unique_ptr<SystemActivityAssertion> declareSystemActivityAssertion(std::string_view name,
                                                                        std::string_view purpose);
