#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerNimbrelDrive.h"

// Takes files of one type and hands them to an app that opens them all. The user first accepts, and then, once the
// files are there, chooses the app where there are several.
class SDFlicketHandlerGenericFiles : public SDFlicketHandler {
public:
    SDFlicketHandlerGenericFiles(TransferRef transfer, const HandlerKind& kind);

protected:
    virtual std::vector<AppRef> availableApplications() const;  // a fixed one, or else all that open every file
    std::string suitableContentsDescription() const override;
    std::string cancelActionTitleToAccompanyActions(const std::vector<SFFlicketAction>& actions) const override;
    void updatePossibleActions() override;

private:
    void acceptActionTriggered();
    void addOpenWithActions(const std::vector<AppRef>& apps);
    SFFlicketAction actionForBundleProxy(const AppRef& bundleProxy);
    void performActionWithBundleProxy(const AppRecord& bundleProxy);

    const std::shared_ptr<SDFlicketHandlerNimbrelDrive> nimbrelDriveHandler_;
};

// Coding lessons. Without their app they are offered to keep as files.
class SDFlicketHandlerCodeyardItems : public SDFlicketHandlerGenericFiles {
public:
    using SDFlicketHandlerGenericFiles::SDFlicketHandlerGenericFiles;

protected:
    std::vector<AppRef> availableApplications() const override;
};
