#pragma once

// The daemon escapes as the platform does: percentEscaped and percentUnescaped.
#include "platform/urls/Urls.h"
