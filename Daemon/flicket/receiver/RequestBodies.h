#pragma once

#include "platform/values/Value.h"

// What is taken from a stranger's request body: only known keys, and only values of their type. The rest is logged
// and left out. For any thread.

Dictionary parseDiscoverRequest(ByteView body);

// Each of the files is a dictionary with a name that a file can have, and each of the items a link. Icons may be any
// bytes.
Dictionary parseAskRequest(ByteView body);
