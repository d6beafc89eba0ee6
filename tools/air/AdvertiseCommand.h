#pragma once

#include "platform/launch/Options.h"

Result<void> advertiseCommand(Arguments arguments);
