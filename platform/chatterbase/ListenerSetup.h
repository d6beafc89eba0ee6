#pragma once

#include "platform/chatterbase/Capabilities.h"
#include "platform/values/RecordFields.h"

// What a client says about itself when it registers: the "setupInfo" of its set-up request.
struct ListenerSetup {
    Capabilities capabilities = 0;
    std::vector<std::string> allowedServices;  // empty: all
    std::vector<std::string> deniedServices;
    CallCapabilities vcCapabilities = 0;
    std::string bundleID;
    Dictionary context;  // the stamps of what it holds already: "fileTransfers", "chatContext"

    static void fields(auto& setup, auto field) {
        field("capabilities", setup.capabilities);
        field("allowedServices", setup.allowedServices);
        field("deniedServices", setup.deniedServices);
        field("vcCapabilities", setup.vcCapabilities);
        field("bundleID", setup.bundleID);
        field("context", setup.context);
    }
};
