/*
 * Builds the list of a device's apps and finds the one that opens a URL or document. The
 * constructor merges the device's own records with the shipped ones, one per identifier. current()
 * then lays the recorded installs over a copy and publishes that, so registries already handed out
 * stay as they were. Lookups take the first installed match, which makes the order of the list the
 * order of precedence.
 */
#include "platform/apps/AppRegistry.h"

#include <algorithm>

#include "platform/apps/AppInstalls.h"
#include "platform/apps/AppsLog.h"
#include "platform/apps/ShippedApps.h"
#include "platform/apps/SystemApps.h"
#include "platform/filetypes/Types.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"

namespace {

Result<std::vector<AppRecord>> parseApps(ByteView propertyList) {
    const Error malformed = posixError(posix::badMessage, "not an array of apps with identifiers");
    const auto entries = TRY(plist::read(propertyList)).to<Array>();
    if (!entries) return malformed;

    std::vector<AppRecord> apps;
    for (const Value& entry : *entries) {
        // An entry that is no dictionary becomes an empty one and fails the identifier check
        // below; one bad entry rejects the whole list.
        const Dictionary fields = entry.to<Dictionary>().value_or(Dictionary{});
        const std::string identifier = fields.get("Identifier", "");
        if (identifier.empty()) return malformed;
        apps.push_back({.bundleIdentifier = identifier,
                        .localizedName = fields.get("Name", identifier),
                        .installed = fields.get("Installed", true),
                        .restricted = fields.get("Restricted", false),
                        .documentTypes = textsIn(fields.at("DocumentTypes")),
                        .beamedTypes = textsIn(fields.at("BeamedTypes")),
                        .urlSchemes = textsIn(fields.at("URLSchemes")),
                        .appLinkHosts = textsIn(fields.at("AppLinkHosts")),
                        .urlOverrides = fields.get("URLOverrides", Dictionary{}),
                        .program = fields.get("Program", ""),
                        .service = fields.get("Service", ""),
                        .needsScreen = fields.get("NeedsScreen", false),
                        .serviceProgram = fields.get("ServiceProgram", "")});
    }
    return apps;
}

std::vector<AppRecord> appsOfDevice() {
    const auto file = readFile(Device::current().libraryFolder() / "Apps.plist");
    auto apps = file ? parseApps(*file) : file.error();
    // A device without Apps.plist is normal and goes unlogged. After any other error the device
    // has just the shipped apps.
    if (!apps && !apps.error().is(posix::domain, posix::noSuchFile))
        apps_log.error("Apps.plist is left out: %@", apps.error());
    return std::move(apps).valueOr({});
}

bool covers(const std::vector<std::string>& claimedTypes, const DocumentRecord& document) {
    // The file name is asked only where the type is not declared: "a.png" of type "unheard.of" is
    // judged as a PNG image and so fits a claim to "base.image". A claim to the very type matches
    // even if nobody declares it.
    const std::string known = types::isDeclared(document.type) ? document.type : types::forFileName(document.name);
    return std::ranges::any_of(claimedTypes, [&](const std::string& claimed) {
        return claimed == document.type || types::conformsTo(known, claimed);
    });
}

// Fills in only what the device's record leaves empty. Document types, beamed types, the program
// and the two flags for installed and restricted are not inherited, so a replacement that lists no
// document types claims none.
void keepNameAndLinks(AppRecord& app, const AppRecord& replaced) {
    // parseApps puts the identifier in place of a missing name, so a name equal to it counts as
    // none given.
    if (app.localizedName.empty() || app.localizedName == app.bundleIdentifier)
        app.localizedName = replaced.localizedName;
    if (app.urlSchemes.empty()) app.urlSchemes = replaced.urlSchemes;
    if (app.appLinkHosts.empty()) app.appLinkHosts = replaced.appLinkHosts;
    if (app.urlOverrides.empty()) app.urlOverrides = replaced.urlOverrides;
    // Has to come before the next line, which fills in the service: the program belongs to that
    // service, and both are inherited together or not at all.
    if (app.service.empty()) app.serviceProgram = replaced.serviceProgram;
    if (app.service.empty()) app.service = replaced.service;
    app.needsScreen = app.needsScreen || replaced.needsScreen;
}

std::vector<AppRecord> systemAppRecords() {
    std::vector<AppRecord> records;
    for (const SystemApp* app : systemApps::all) {
        AppRecord& record = records.emplace_back();
        record.bundleIdentifier = app->bundleID;
        record.localizedName = app->name;
        if (!app->scheme.empty()) record.urlSchemes.emplace_back(app->scheme);
        // Without a host there are no web links to claim or to rewrite.
        if (app->host.empty()) continue;
        record.appLinkHosts.emplace_back(app->host);
        record.urlOverrides[app->webAddress()] = std::string(app->scheme) + "://";
    }
    return records;
}

}  // namespace

AppRegistry::AppRegistry() : AppRegistry(appsOfDevice()) {}

AppRegistry::AppRegistry(std::vector<AppRecord> apps) {
    std::vector<AppRecord> shipped = *parseApps(asBytes(shippedAppsPropertyList()));
    // Added before the search below, so that a device's record can replace a system app too.
    std::ranges::move(systemAppRecords(), std::back_inserter(shipped));
    for (AppRecord& app : apps) {
        const auto replaced = std::ranges::find(shipped, app.bundleIdentifier, &AppRecord::bundleIdentifier);
        if (replaced != shipped.end()) keepNameAndLinks(app, *replaced);
    }
    std::ranges::move(shipped, std::back_inserter(apps));
    // applicationRecord() looks through what has been added so far, so the first record of an
    // identifier wins. The device's apps come first, which drops the shipped ones that they
    // replace, and also repeats within Apps.plist.
    for (AppRecord& app : apps)
        if (!applicationRecord(app.bundleIdentifier)) apps_.push_back(std::make_shared<AppRecord>(std::move(app)));
}

std::shared_ptr<AppRegistry> AppRegistry::current() {
    Program& program = Program::current();
    const auto known = program.shared<AppRegistry>();
    Dictionary installs = recordedAppInstalls();
    // Callers get the same object until the record changes.
    if (installs == known->installs_) return known;

    // The copy shares its records with the old registry. A changed app gets a new record below
    // instead of being altered, since others may hold the old one on any thread.
    const auto fresh = std::make_shared<AppRegistry>(*known);
    for (AppRef& app : fresh->apps_) {
        AppRecord changed = *app;
        // An app that the record does not mention keeps its flag.
        changed.installed = installs.get(app->bundleIdentifier, app->installed);
        if (changed.installed != app->installed) app = std::make_shared<AppRecord>(std::move(changed));
    }
    // Kept for the comparison at the next call; without it each call would build another registry.
    fresh->installs_ = std::move(installs);
    program.publish<AppRegistry>(fresh);
    return fresh;
}

std::shared_ptr<AppRegistry> AppRegistry::lastKnown() { return Program::current().shared<AppRegistry>(); }

AppRef AppRegistry::applicationRecord(std::string_view bundleIdentifier) const {
    const auto found = std::ranges::find(apps_, bundleIdentifier, &AppRecord::bundleIdentifier);
    return found == apps_.end() ? nullptr : *found;
}

AppRef AppRegistry::bundleRecord(std::string_view bundleIdentifier) const {
    const AppRef app = applicationRecord(bundleIdentifier);
    return app && app->installed ? app : nullptr;
}

std::vector<AppRef> AppRegistry::installedApps(const std::function<bool(const AppRecord&)>& wanted) const {
    std::vector<AppRef> found;
    for (const AppRef& app : apps_)
        if (app->installed && wanted(*app)) found.push_back(app);
    return found;
}

AppRef AppRegistry::firstInstalledApp(const std::function<bool(const AppRecord&)>& wanted) const {
    const auto found = std::ranges::find_if(apps_, [&](const AppRef& app) { return app->installed && wanted(*app); });
    return found == apps_.end() ? nullptr : *found;
}

std::vector<AppRef> AppRegistry::applicationsForDocument(const DocumentRecord& document) const {
    return installedApps([&](const AppRecord& app) { return covers(app.documentTypes, document); });
}

std::vector<AppRef> AppRegistry::applicationsForBeamedDocument(const DocumentRecord& document) const {
    return installedApps([&](const AppRecord& app) { return covers(app.beamedTypes, document); });
}

std::string AppRegistry::overrideURL(std::string_view url) const {
    for (const AppRef& app : apps_) {
        for (const auto& [prefix, replacement] : app->urlOverrides) {
            const auto* text = replacement.as<std::string>();
            // A removed app rewrites nothing, and a replacement that is not text is passed over.
            if (app->installed && text && url.starts_with(prefix))
                return *text + std::string(url.substr(prefix.size()));
        }
    }
    return std::string(url);
}

AppRef AppRegistry::firstApplicationForURL(std::string_view url) const {
    // The records hold schemes in lower case, and the comparison is exact; "VIEW:7" finds the app
    // that claims "view".
    const std::string scheme = schemeOfURL(url);
    return firstInstalledApp([&](const AppRecord& app) { return std::ranges::count(app.urlSchemes, scheme) > 0; });
}

AppRef AppRegistry::applicationForAppLink(std::string_view url) const {
    if (!isWebURL(url)) return nullptr;
    const std::string host = hostOfURL(url);
    return firstInstalledApp([&](const AppRecord& app) { return std::ranges::count(app.appLinkHosts, host) > 0; });
}

AppRef AppRegistry::applicationOpening(std::string_view url) const {
    // A file is judged by its name alone. If no app covers it the answer is nullptr, and neither
    // link hosts nor schemes are tried.
    if (const auto path = pathOfFileURL(url)) {
        const DocumentRecord document{.name = path->filename()};
        return firstInstalledApp([&](const AppRecord& app) { return covers(app.documentTypes, document); });
    }
    // An app that claims the host of the address as given wins before any override is applied.
    if (const AppRef linked = applicationForAppLink(url)) return linked;
    const std::string target = overrideURL(url);
    // The rewritten address gets the same two chances, host before scheme: "view:7" is no web URL,
    // so it goes to the app with the scheme "view".
    const AppRef linked = applicationForAppLink(target);
    return linked ? linked : firstApplicationForURL(target);
}

bool SFRemovableSystemAppAvailable(std::string_view bundleIdentifier) {
    // bundleRecord() hides placeholders, so a removed app counts as not available.
    return AppRegistry::current()->bundleRecord(bundleIdentifier) != nullptr;
}

bool SFFilesAppAvailable() { return SFRemovableSystemAppAvailable(kFilesAppBundleID); }

bool SFWalletAppAvailable() { return SFRemovableSystemAppAvailable(systemApps::ticketra.bundleID); }

bool SFVoxnoteAppAvailable() { return SFRemovableSystemAppAvailable(systemApps::voxnote.bundleID); }
