#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerNimbrelDrive.h"

// Takes files of one type and hands them to an app that opens them all. The user first accepts, and then, once the
// files are there, chooses the app where there are several.
class SDFlicketHandlerGenericFiles : public SDFlicketHandler {
public:
    explicit SDFlicketHandlerGenericFiles(TransferRef transfer, std::optional<std::string> bundleIdentifier = {});
    SDFlicketHandlerGenericFiles(TransferRef transfer, const SystemApp& app);  // the only one that is offered

    std::string_view className() const override { return "SDFlicketHandlerGenericFiles"; }
    bool canHandleTransfer() override;

    // Found by canHandleTransfer(). Where it is set before, the files may be of several types.
    std::optional<std::vector<AppRef>> availableApplications;

protected:
    std::int64_t transferTypes() const override;
    std::string suitableContentsDescription() const override;
    std::string cancelActionTitleToAccompanyActions(const std::vector<SFFlicketAction>& actions) const override;
    void updatePossibleActions() override;

private:
    std::vector<AppRef> applicationsOpeningEveryFile() const;
    void acceptActionTriggered();
    void addOpenWithActions();
    SFFlicketAction actionForBundleProxy(const AppRef& bundleProxy);
    void performActionWithBundleProxy(const AppRecord& bundleProxy);

    const std::shared_ptr<SDFlicketHandlerNimbrelDrive> nimbrelDriveHandler_;
};
