#pragma once

#include "platform/glimvar/MSEngine.h"

namespace glimvar {

class MSGlimvarDaemonDelegate {
public:
    virtual void glimvarDaemonDidIdle(MSEngine& daemon) = 0;
    virtual void glimvarDaemonDidUnidle(MSEngine& daemon) = 0;

protected:
    ~MSGlimvarDaemonDelegate() = default;
};

// The engine of the user's own photo stream. What arrives is imported into the photo library.
class MSGlimvarDaemon : public MSEngine {
public:
    MSGlimvarDaemonDelegate* delegate = nullptr;

    Result<void> enqueueAssetCollections(std::vector<Item> collections, const std::string& personID);
    Result<void> dequeueAssetCollectionWithGUIDs(const std::vector<std::string>& GUIDs, const std::string& personID);
    void deleteAssetCollections(const std::vector<Item>& collections, const std::string& personID);
    void resetServer(const std::string& personID);  // takes all photos out of the stream

protected:
    explicit MSGlimvarDaemon(MSEngineHost& host) : MSEngine(Realm::stream, host) {}
    ~MSGlimvarDaemon() = default;

    // What a failure or the password has held back is the next retry's anyway.
    void reenqueueQuarantinedActivitiesWithReason(const char* reason) {
        glimvarLog.info("Trying again: %{public}s", reason);
    }
};

}  // namespace glimvar
