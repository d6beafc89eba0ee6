/*
 * Carries a settings URL from the caller's thread to the workspace on the main queue; a failure is
 * only logged.
 */
#include "platform/apps/WorkspaceSettingsOpener.h"

#include "platform/apps/AppsLog.h"
#include "platform/apps/Workspace.h"
#include "platform/queues/Program.h"

void WorkspaceSettingsOpener::openSensitiveURL(std::string_view url) {
    // The view may be gone when the block runs, so the block owns a copy.
    Program::current().mainQueue->async([url = std::string(url)] {
        const Workspace::OpenOptions options{.sensitive = Workspace::Sensitive::yes, .promptUnlock = true};
        Workspace::current()->openURLWithOptions(url, options, [](const Error& error) {
            if (error) apps_log.error("The settings were not opened: %@", error);
        });
    });
}
