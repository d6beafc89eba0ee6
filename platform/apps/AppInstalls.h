#pragma once

#include "platform/apps/AppRegistry.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// Removing the apps that the registry knows, and installing them again. A removed app leaves its placeholder.

inline constexpr const char* appsChangedName = "com.velmar.apps.changed";

// Bundle identifier to whether it is installed, for each app that was removed or restored.
Dictionary recordedAppInstalls();

// At once, and for all programs of the device.
Result<void> setAppInstalled(const std::string& bundleIdentifier, bool installed);

// Asks the store for a removed system app, which takes 2 s and needs the fact `app-restore`. `done` comes on the main
// queue, and a transaction is open until then.
void restoreSystemApp(std::string bundleIdentifier, std::function<void(Error)> done);

// The handler comes on the queue with the apps that have been installed since.
Subscription observeApplicationInstalls(std::shared_ptr<Queue> queue,
                                        std::function<void(const std::vector<AppRef>&)> applicationsDidInstall);
