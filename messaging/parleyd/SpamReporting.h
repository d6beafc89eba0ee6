#pragma once

#include "messaging/parleyd/Request.h"

// The request by which a listener reports the newest messages of a conversation as junk.
RequestRows spamRequests();
