#pragma once

#include "tools/beam/Command.h"

// `beam receive [--yes] [--from-contacts]`
Result<Task> parseReceiveCommand(Arguments arguments);
