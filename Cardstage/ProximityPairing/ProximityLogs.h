/*
 * Defines two log categories, one of which the pairing page uses.
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log gLogCategory_ProxPairUI{"ProxPairUI"}, gLogCategory_ProxStatusUI{"ProxStatusUI"};
