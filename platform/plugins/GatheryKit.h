#pragma once

#include "platform/plugins/Gathery.h"
#include "platform/values/Files.h"

// The teaching kit of the running program, looked for once: `Program::current().shared<GatheryKit>()`. A test publishes
// its own.
struct GatheryKit {
    using Maker = std::function<GYKShareTargetBrowser::Maker>;

    GatheryKit();  // loads it from the device's folder
    explicit GatheryKit(Maker maker) : makeBrowser(std::move(maker)) {}

    Result<Maker> makeBrowser;  // or why the kit cannot be had
};
