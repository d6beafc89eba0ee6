/*
 * Leaves for other apps by URL: for the settings, where a failure is logged, and for the report
 * app, whose fields are packed into a query.
 */
#include "Cardstage/kit/Opening.h"

#include "platform/apps/Workspace.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

void CSGOpenSettings(const Log& log, const std::string& url) {
    log.info("Open settings: '%@'", url);
    // The log and the URL are captured by value, so the callback doesn't depend on this call's
    // arguments still being there.
    Workspace::current()->openURL(url, Workspace::Sensitive::yes, [log, url](Error error) {
        if (error) log.fault("### Open settings failed (%@), %@", url, error);
    });
}

std::string ProblemReport::url() const {
    const std::pair<std::string, std::string> fields[] = {
        {"Classification", classification},
        {"ComponentID", componentID},
        {"ComponentName", componentName},
        {"ComponentVersion", "all"},
        {"ExtensionIdentifiers", extensionIdentifiers},
        {"Keywords", keywords},
        {"Reproducibility", "Unknown"},
        {"Title", title},
    };
    std::vector<std::string> items;
    // Only Keywords is dropped when empty; any other empty field stays in the query as its name
    // and "=".
    for (const auto& [name, value] : fields)
        if (name != "Keywords" || !value.empty()) items.push_back(name + "=" + percentEscaped(value));
    return "bugloft://new?" + join(items, "&");
}

void ProblemReport::open(const Log& log) const {
    Workspace::current()->openURL(url(), Workspace::Sensitive::no, [](Error) {});
    log.warning("Report Bug");
}
