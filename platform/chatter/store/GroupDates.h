#pragma once

#include "platform/database/Database.h"

// A step of the store's tables. Of each group it finds out when its members have come and gone and when it got its
// name, which earlier versions did not note: each change is an item of the chat. What has a date keeps it.
Result<void> dateGroups(sql::Database& store);
