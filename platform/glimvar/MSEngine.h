#pragma once

#include <deque>

#include "platform/glimvar/Errand.h"
#include "platform/glimvar/MSEngineHost.h"
#include "platform/glimvar/NextStep.h"

namespace glimvar {

// What the stream's engine and that of the albums have in common. It runs one errand at a time for the person who is
// signed in, and nextStep() says which. It is busy while something is under way, not while something waits. Lives on
// the main queue; modelForPersonID() is for any queue.
class MSEngine {
public:
    void retainBusy();
    void releaseBusy();
    Subscription holdBusy();  // both
    bool isBusy() const { return busyCount_ > 0; }
    bool stabilizedIsBusy() const { return stabilizedIsBusy_; }
    bool isFetchingChanges() const;  // or will as soon as the work at hand is done

    std::optional<Date> nextActivityDate() const;
    bool isInRetryState() const { return retryAt_.has_value(); }
    bool isWaitingForAuth() const { return host_.isWaitingForAuth(); }

    // Work that was given before start() waits for it; what is given after stop() brings the program back.
    void start();
    void stop();
    void stopAllActivities();  // until the next retry
    void retryOutstandingActivities();
    bool releaseStandingJob();  // once other jobs stand for what is left; no, if it cannot be removed

    void pollForSubscriptionUpdatesForPersonID(const std::string& personID);
    void pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(const std::string& personID);
    void stopAssetDownloadsForPersonID(const std::string& personID);  // unless the host allows them
    void cancelActivitiesForPersonID(const std::string& personID);
    std::optional<Dictionary> serverSideConfigurationForPersonID(const std::string& personID) const;

    Model modelForPersonID(const std::string& personID) const;  // an empty one unless he is signed in

    const Realm realm;

protected:
    using Completion = std::function<void(const ether::albums::Answer&)>;

    MSEngine(Realm realm, MSEngineHost& host);  // who may still be under construction
    ~MSEngine() = default;

    Result<void> enqueue(const std::string& personID, std::vector<Deed> deeds);  // all are committed, or none
    // These complete with the service's answer, or as soon as the work has to wait. The first
    // stays in the queue then; the second is never stored.
    void enqueue(const std::string& personID, Deed deed, Completion completion);
    void performAtOnce(const std::string& personID, Deed deed, Completion completion);

    // Gives the errand up, makes the change and goes on, if the person is signed in.
    Result<void> changeAndResume(const std::string& personID, const std::function<Result<void>(const Model&)>& change);
    void resetSync(const std::string& personID);
    void forget(const std::string& personID);
    Result<void> wantWork();  // what is acknowledged after it outlasts a crash

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<ModelFile> file_;

private:
    using Poll = Circumstances::Poll;

    struct Wish {
        Deed deed;
        Completion completion;
        bool isQueued;
    };

    void factsChanged();
    void proceed();
    Circumstances circumstances(const Model& model, const std::optional<Activity>& activity, bool hasDownload) const;
    std::optional<Download> nextDownloadWithRoom(const Model& model) const;
    void poll(const Model& model);
    void perform(const Model& model, const Activity& activity);
    Errand& newErrand(const Model& model, Completion after = {});
    void ended(const Model& model, const ether::albums::Answer& answer);
    void completeWishes(const Error& why);
    void giveUpErrand();
    void stabilize();
    std::string standingJobName() const;
    Date now() const { return queue_->engine.wallTime(); }

    MSEngineHost& host_;
    int busyCount_ = 0;
    bool stabilizedIsBusy_ = false, running_ = false, holdsStandingJob_ = false;
    bool hasNetwork_ = false;
    std::string personID_;
    Poll poll_ = Poll::none;
    bool isHeldUp_ = false;
    std::optional<Instant> retryAt_;
    std::deque<Wish> wishes_;
    Timer stabilization_;
    std::optional<ServiceLine> line_;
    std::unique_ptr<Errand> errand_;
    std::uint64_t errandsBegun_ = 0;
    Subscription factChanges_;
};

}  // namespace glimvar
