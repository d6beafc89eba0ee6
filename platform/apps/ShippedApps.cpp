#include "platform/apps/ShippedApps.h"

std::string_view shippedAppsPropertyList() {
    return R"(<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<array>
    <dict>
        <key>Identifier</key><string>com.velmar.FileBrowser</string>
        <key>Name</key><string>Files</string>
        <key>DocumentTypes</key><array><string>base.item</string></array>
    </dict>
    <dict>
        <key>Identifier</key><string>com.velmar.pocketroamly</string>
        <key>Name</key><string>Roamly</string>
        <key>URLSchemes</key><array><string>http</string><string>https</string></array>
        <key>Program</key><string>xdg-open</string>
    </dict>
</array>
</plist>
)";
}
