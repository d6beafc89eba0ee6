#pragma once

#include <deque>

#include "platform/glimvar/Errand.h"

namespace glimvar {

// What the stream's engine and that of the albums have in common. It runs one errand at a time for the person who is
// signed in: first the changes, then his activities in their order, then downloads. It is busy while something is under
// way, not while something waits. Lives on the main queue; modelForPersonID() is for any queue.
class MSEngine {
public:
    virtual ~MSEngine() = default;

    void retainBusy();
    void releaseBusy();
    Subscription holdBusy();  // both
    bool isBusy() const { return busyCount_ > 0; }
    bool stabilizedIsBusy() const { return stabilizedIsBusy_; }

    std::optional<Date> nextActivityDate();
    bool isInRetryState() const { return retryAt_.has_value(); }
    virtual bool isWaitingForAuth() const = 0;

    // Work that was given before start() waits for it; what is given after stop() brings the program back.
    void start();
    void stop();
    void stopAllActivities();  // until the next retry
    void retryOutstandingActivities();
    void releaseStandingJob();  // once other jobs stand for what is left

    void pollForSubscriptionUpdatesForPersonID(const std::string& personID);
    void pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(const std::string& personID);
    void cancelActivitiesForPersonID(const std::string& personID);
    std::optional<Dictionary> serverSideConfigurationForPersonID(const std::string& personID) const;

    Model modelForPersonID(const std::string& personID) const;  // an empty one unless he is signed in

    const Realm realm;

protected:
    using Completion = std::function<void(const ether::albums::Answer&)>;

    explicit MSEngine(Realm realm);

    Result<void> enqueue(const std::string& personID, std::vector<Deed> deeds);  // all are committed, or none
    // These complete with the service's answer, or as soon as the work has to wait. The first
    // stays in the queue then; the second is never stored.
    void enqueue(const std::string& personID, Deed deed, Completion completion);
    void performAtOnce(const std::string& personID, Deed deed, Completion completion);

    // Gives the errand up, makes the change and goes on, if the person is signed in.
    Result<void> changeAndResume(const std::string& personID, const std::function<Result<void>(const Model&)>& change);
    void resetSync(const std::string& personID);
    void forget(const std::string& personID);
    void stopDownload();
    void wantWork();

    // What the host decides, and what it hears.
    virtual void didIdle() = 0;
    virtual void didUnidle() = 0;
    virtual void stabilizedDidIdle() {}
    virtual void stabilizedDidUnidle() {}
    virtual bool isPaused() const { return false; }
    virtual bool mayDownloadPersonID(const std::string& personID) = 0;
    virtual std::optional<Download> nextDownload(const Model& model) const { return model.nextDownload(); }
    virtual void personDidChange() = 0;
    virtual void didReceivePushNotificationForPersonID(const std::string& personID) = 0;
    virtual void didReceiveGlobalResetSyncForPersonID(const std::string& personID) = 0;
    virtual void didReceiveAuthenticationFailureForPersonID(const std::string& personID) = 0;
    virtual void didReceiveAuthenticationSuccessForPersonID(const std::string& personID) = 0;
    virtual void serverSideConfigurationDidChange(const std::string& personID) = 0;
    virtual void didExceedPublishQuotaForPersonID(const std::string& /*personID*/, Date /*retryDate*/) {}
    virtual Task willPerform(const Model&, const Deed&) { return {}; }  // what follows when the service has done it

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<ModelFile> file_ = std::make_shared<ModelFile>();

private:
    struct Wish {
        Deed deed;
        Completion completion;
        bool isQueued;
    };

    void factsChanged();
    void proceed();
    bool beginErrand(const Model& model);
    std::optional<Download> nextDownloadWithRoom(const Model& model) const;
    Errand& newErrand(const Model& model, Completion after = {});
    void ended(const Model& model, const ether::albums::Answer& answer);
    void completeWishes(const Error& why);
    void giveUpErrand();
    void stabilize();
    std::string standingJobName() const;
    Date now() const { return queue_->engine.wallTime(); }

    int busyCount_ = 0;
    bool stabilizedIsBusy_ = false, running_ = false, holdsStandingJob_ = false;
    bool hasNetwork_ = false;
    std::string personID_;
    bool wantsPoll_ = false, pollsWhenThrough_ = false, isHeldUp_ = false;
    std::optional<Date> retryAt_;
    std::deque<Wish> wishes_;
    Timer stabilization_;
    std::optional<ServiceLine> line_;
    std::unique_ptr<Errand> errand_;
    std::uint64_t errandsBegun_ = 0;
    Subscription factChanges_;
};

}  // namespace glimvar
