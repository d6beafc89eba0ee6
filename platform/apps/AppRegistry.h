#pragma once

#include <functional>

#include "platform/values/Files.h"

// One app. In a property list it is a dictionary with the keys given here, of which only the first is needed.
struct AppRecord {
    std::string bundleIdentifier;  // "Identifier"
    std::string localizedName;     // "Name"
    bool installed = true;         // "Installed"; else this is the placeholder of a removed system app
    bool restricted = false;       // "Restricted": the user may not start it

    std::vector<std::string> documentTypes;  // "DocumentTypes", with all that conform to them; "base.item": any at all
    std::vector<std::string> beamedTypes;    // "BeamedTypes": those that it claims when they arrive by beaming
    std::vector<std::string> urlSchemes;     // "URLSchemes", in lower case
    std::vector<std::string> appLinkHosts;   // "AppLinkHosts": it opens their web links in place of the browser
    // "URLOverrides", prefix to prefix: a URL that begins with the first stands for one that begins with the second.
    Dictionary urlOverrides;

    // "Program", a path or a name in PATH: started with the URL of what is opened, where the computer has it.
    std::string program;

    // Where there is no such program the home process shows the app, as a plain page unless it has a service.
    std::string service;       // "Service": the one in the manifest of a program that is an Application
    bool needsScreen = false;  // "NeedsScreen": its addresses start the home process, and do not just use a running one
    // "ServiceProgram": the file that serves it, beside the device's other programs. While that has not been built, the
    // app's addresses open by doing nothing, unless the caller needs a screen.
    std::string serviceProgram;
};
using AppRef = std::shared_ptr<const AppRecord>;

// A file as far as it is known before it is there.
struct DocumentRecord {
    std::string name, type;  // the name's extension stands in for a type that nobody declares
};

// The apps of a device: those that the system ships, and those in the device's Library/Apps.plist, an array in which
// an app replaces a shipped one of its identifier, and keeps that one's name, links and place on the screen unless it
// names its own. The file is read once in a program's life. An object never changes, so it is for any thread. Lists
// hold installed apps only, the device's own before the shipped ones.
class AppRegistry {
public:
    AppRegistry();
    explicit AppRegistry(std::vector<AppRecord> apps);  // and the shipped ones

    // Another one after each install or removal (AppInstalls.h).
    static std::shared_ptr<AppRegistry> current();
    static std::shared_ptr<AppRegistry> lastKnown();  // what current() last answered, without a look at the disk

    AppRef applicationRecord(std::string_view bundleIdentifier) const;  // a placeholder too
    AppRef bundleRecord(std::string_view bundleIdentifier) const;       // nullptr unless it is installed

    const std::vector<AppRef>& allApplications() const { return apps_; }  // placeholders too

    std::vector<AppRef> applicationsForDocument(const DocumentRecord& document) const;
    std::vector<AppRef> applicationsForBeamedDocument(const DocumentRecord& document) const;

    std::string overrideURL(std::string_view url) const;  // the URL itself where no app names another
    AppRef firstApplicationForURL(std::string_view url) const;
    AppRef applicationForAppLink(std::string_view url) const;
    AppRef applicationOpening(std::string_view url) const;  // by all of these: the one that the workspace chooses

private:
    std::vector<AppRef> installedApps(const std::function<bool(const AppRecord&)>& wanted) const;
    AppRef firstInstalledApp(const std::function<bool(const AppRecord&)>& wanted) const;

    std::vector<AppRef> apps_;
    Dictionary installs_;  // those that apps_ reflects
};

bool SFRemovableSystemAppAvailable(std::string_view bundleIdentifier);
bool SFFilesAppAvailable();
bool SFWalletAppAvailable();
bool SFVoxnoteAppAvailable();
