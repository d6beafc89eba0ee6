#pragma once

#include "platform/values/Result.h"

// Makes the device's Downloads folder if need be, and tries whether a transfer could be written there. The error's text
// is for the person.
Result<void> checkDownloadsFolder();
