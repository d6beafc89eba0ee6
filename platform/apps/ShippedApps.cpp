/*
 * Holds fuller app records as one XML property list built into the program. A dict carries only
 * some of the keys: Files has document types and no scheme, Messages has a service and neither of
 * these. An identifier may also stand in SYSTEM_APPS, as com.velmar.Ticketra does; the record here
 * then goes before the one made from the row, which is why the scheme carrelet is listed again.
 */
#include "platform/apps/ShippedApps.h"

// The view points at a string literal, so it stays valid for the life of the program.
std::string_view shippedAppsPropertyList() {
    // The XML declaration follows the opening parenthesis at once, because nothing may stand
    // before it, not even a line break.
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
    <dict>
        <key>Identifier</key><string>com.velmar.Preferences</string>
        <key>Name</key><string>Settings</string>
        <key>URLSchemes</key><array><string>settings</string></array>
        <key>NeedsScreen</key><true/>
    </dict>
    <dict>
        <key>Identifier</key><string>com.velmar.Home</string>
        <key>Name</key><string>Home</string>
        <key>URLSchemes</key><array><string>com.velmar.home</string></array>
        <key>NeedsScreen</key><true/>
    </dict>
    <dict>
        <key>Identifier</key><string>com.velmar.Zuzuza</string>
        <key>Name</key><string>Watch</string>
        <key>URLSchemes</key><array><string>watchsetup</string></array>
        <key>NeedsScreen</key><true/>
    </dict>
    <dict>
        <key>Identifier</key><string>com.velmar.Bugloft</string>
        <key>Name</key><string>Bugloft</string>
        <key>URLSchemes</key><array><string>bugloft</string></array>
        <key>NeedsScreen</key><true/>
    </dict>
    <dict>
        <key>Identifier</key><string>com.velmar.Textery</string>
        <key>Name</key><string>Messages</string>
        <key>Service</key><string>com.velmar.Textery.app</string>
    </dict>
    <dict>
        <key>Identifier</key><string>com.velmar.Ticketra</string>
        <key>Name</key><string>Ticketra</string>
        <key>URLSchemes</key><array><string>carrelet</string><string>wallet</string></array>
        <key>Service</key><string>com.velmar.Ticketra.app</string>
        <key>ServiceProgram</key><string>Ticketra</string>
        <key>NeedsScreen</key><true/>
    </dict>
</array>
</plist>
)";
}
