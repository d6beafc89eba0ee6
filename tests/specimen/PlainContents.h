#pragma once

#include "platform/plinthos/Application.h"
#include "platform/plinthos/RemoteAlertService.h"
#include "platform/usernotes/NotificationExtension.h"

// Guests of the home process that are written straight on its contract, without the kit. Each shows one page, "Plain",
// with a secure field, a picker and the buttons "Count" and "Done", and logs each event as "NAME: event".

// NAME is the user info's "name". Its flags: "stacking", "banners", "homeButton", "awake" ask for these; "silent" never
// finishes configuring; "broken" fails when it appears; "huge" shows too much. Home button and "Done" dismiss it.
std::shared_ptr<RemoteAlertContent> makePlainCard(std::shared_ptr<RemoteAlertProxy> proxy);

// NAME is "extension". It offers the actions "stay", "dismiss", "forward" and "secret", which needs authentication and
// is forwarded. "Done" dismisses the notification.
std::shared_ptr<NotificationContentExtension> makePlainExtension(std::shared_ptr<NotificationExtensionContext> context);

std::shared_ptr<screen::Content> makePlainPill(std::shared_ptr<screen::Stage> stage);  // NAME is "pill"

// NAME is "app". It takes every address but "specimen://refused".
std::shared_ptr<ApplicationDelegate> makePlainApp();
