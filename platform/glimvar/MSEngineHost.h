#pragma once

#include "platform/glimvar/Model.h"

namespace glimvar {

// The program around an engine: what it decides for the engine, and what it hears from it. On the main queue.
class MSEngineHost {
public:
    virtual bool isPaused() const { return false; }
    virtual bool isWaitingForAuth() const = 0;
    virtual bool mayDownloadPersonID(const std::string& personID) = 0;
    virtual std::optional<Download> nextDownload(const Model& model) const { return model.nextDownload(); }
    virtual Task willPerform(const Model&, const Deed&) { return {}; }  // what follows once the service has done it

    virtual void didUnidle() = 0;
    virtual void didIdle() = 0;
    virtual void stabilizedDidUnidle() {}  // it has been so for a second
    virtual void stabilizedDidIdle() {}

    virtual void personDidChange() = 0;
    virtual void didDestroyStateMachineForPersonID(const std::string& personID) = 0;  // he is being forgotten
    virtual void didReceiveChanges(const std::string& /*personID*/, const ether::albums::Answer& /*page*/) {}
    virtual void didReceivePushNotificationForPersonID(const std::string& personID) = 0;
    virtual void didReceiveGlobalResetSyncForPersonID(const std::string& personID) = 0;
    virtual void didReceiveAuthenticationFailureForPersonID(const std::string& personID) = 0;
    virtual void didReceiveAuthenticationSuccessForPersonID(const std::string& personID) = 0;
    virtual void didReceiveNewServerSideConfigurationForPersonID(const std::string& personID) = 0;
    virtual void didExceedPublishQuotaForPersonID(const std::string& /*personID*/, Date /*retryDate*/) {}

protected:
    ~MSEngineHost() = default;
};

}  // namespace glimvar
