/*
 * Names the two logs, "wallet" and "payment", that the pass and payment code writes to.
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log wallet_log{"wallet"};
inline constexpr Log payment_log{"payment"};
