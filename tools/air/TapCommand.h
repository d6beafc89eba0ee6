#pragma once

#include "platform/launch/Options.h"

Result<void> tapCommand(Arguments arguments);
