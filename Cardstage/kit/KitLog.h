#pragma once

#include "platform/log/Log.h"
#include "platform/values/Value.h"

inline constexpr Log gLogCategory_CSGCommon{"CSGCommon"};

// The cards' log is public, so a card's user info gets there only through this: codes, keys and profiles are hidden,
// at any depth.
Dictionary CSGWithoutSecrets(const Dictionary& userInfo);
