#pragma once

// The daemon escapes as the platform does: percentEscaped and percentUnescaped.
#include "platform/values/urls/Urls.h"
