#pragma once

#include "Daemon/flicket-receive/SDFlicketAlertManager.h"
#include "DemoApp/SDASharedItemsFactory.h"
#include "platform/queues/Lifetime.h"

// Plays incoming transfers of demonstration items into the transfer manager, without a second device: some seconds
// after the distributed notification "com.velmar.conveyd.fake.transfer.CATEGORY.TYPE". They do not wait for the user's
// answer. Lives on the main queue, in a shared_ptr; only for internal builds in debug mode.
class SDFlicketFakeTransfer : public std::enable_shared_from_this<SDFlicketFakeTransfer> {
public:
    explicit SDFlicketFakeTransfer(SDASharedItemsFactory factory) : factory_(std::move(factory)) {}
    static std::shared_ptr<SDFlicketFakeTransfer> sharedFakeTransfer();  // nullptr without the demonstration bundle
    static Subscription playInto(
        std::shared_ptr<SDFlicketAlertManager> transferManager);  // the shared one is enabled meanwhile

    void setDebugModeEnabled(bool enabled);  // whether the notifications are observed
    void startFakeTransferInCategory(std::int64_t category, std::int64_t type);

    std::shared_ptr<SDFlicketAlertManager> transferManager;

private:
    void startFakeTransferWithItemSources(const SDASharedItemsFactory::ItemSources& sources);

    const SDASharedItemsFactory factory_;
    std::vector<Subscription> observers_;
};
