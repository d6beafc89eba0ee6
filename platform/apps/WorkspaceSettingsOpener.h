#pragma once

#include "platform/alerts/UserAlerts.h"

// Opens the settings through the Workspace, behind the passcode prompt on a locked device.
class WorkspaceSettingsOpener final : public SettingsOpener {
public:
    void openSensitiveURL(std::string_view url) override;
};
