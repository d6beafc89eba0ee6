#pragma once

#include <list>

#include "Daemon/browsing/LessonetSend.h"
#include "Daemon/browsing/SharedBrowser.h"
#include "vuvidir/SFNode.h"

// Offers the teachers, pupils, groups and courses that the teaching kit finds as beaming targets, and sends to them
// through the kit; posts kBrowsingLessonetChanged. The kit's browser outlives the last client until the last send has
// ended. Without a kit there are no targets.
class SDLessonetBrowser final : public SharedBrowser<SDLessonetBrowser>, private GYKShareTargetBrowserDelegate {
public:
    ~SDLessonetBrowser() override;

    void start();  // also makes a new browser of the kit after an interruption
    SFNodeList nodes() const;

    // Items are URLs. The delegate may hear of a failure from inside the call.
    void startSendingItems(const Array& items, Dictionary properties, std::string personID, std::string bundleID,
                           LessonetSend::Delegate delegate);
    void cancelSendingItemsToPersonWithID(const std::string& personID, const std::string& sessionID,
                                          const std::string& bundleID);

    std::string clientBundleID;  // of the client that started it last

private:
    friend SharedBrowser;
    struct Known {
        std::shared_ptr<GYKShareTarget> target;
        SFNodeRef node;
    };

    void firstClientStarted() {}
    void lastClientStopped() { potentiallyInvalidate(); }
    void didFindTargets(const GYKShareTargets& targets) override;
    void didRemoveTargets(const GYKShareTargets& targets) override;
    void didInterruptWithError(const GYKError& error) override;
    void potentiallyInvalidate();
    void invalidateBrowser();

    std::shared_ptr<GYKShareTargetBrowser> browser_;
    std::map<std::string, Known> personIDToShareTarget_;
    std::list<std::shared_ptr<LessonetSend>> sends_;
    Lifetime browsing_;
};
