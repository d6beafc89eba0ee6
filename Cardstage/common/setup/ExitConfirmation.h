#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"

// For a page's dismissWithType(): `exit` runs at once while the page could also be swiped away, and else only when the
// user has confirmed that the setup is to end. `cancelled` runs when they have not. While an alert is up already,
// nothing happens. On the main queue.
void confirmExit(CSGBaseViewController& page, std::string_view messageKey, Task exit, Task cancelled = {});
