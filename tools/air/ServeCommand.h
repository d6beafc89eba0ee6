#pragma once

#include "platform/launch/Options.h"

Result<void> serveCommand(Arguments arguments);
