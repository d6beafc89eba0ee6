#pragma once

#include "platform/chunkvault/Transfer.h"
#include "platform/glimvar/Model.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Timer.h"

namespace glimvar {

// An engine's channel to the album service. Lives on the main queue.
class ServiceLine {
public:
    using Answered = std::function<void(const ether::albums::Answer&)>;

    explicit ServiceLine(Task cameBack);  // the neighbourhood, after it was lost

    // In place of one that is open. Its answer comes once, later; for silence or a loss it says to try again.
    Subscription ask(ether::albums::Request request, Answered answered);

private:
    void finish(const ether::albums::Answer& answer);
    void fail(const Error& error);

    ether::albums::Request request_;
    Answered answered_;
    bool wasLost_ = false;
    Timer silence_;
    ether::Client service_;
};

// One step of an engine's work for one person: a page of changes, an activity or a download. It has the model up to
// date before it ends. Lives on the main queue. The completion comes once, later, and may destroy it; destroying it
// earlier gives the step up, which can be taken again without harm.
class Errand {
public:
    using Done = std::function<void(const ether::albums::Answer&)>;  // of a download only the outcome and the error

    Errand(Model model, ServiceLine& line, Done done) : model(std::move(model)), line_(line), done_(std::move(done)) {}

    void poll();
    void perform(Activity activity);  // one with the serial 0 is not in the model's queue
    void download(Download download);
    bool isPoll() const { return isPoll_; }
    bool isDownload() const { return isDownload_; }
    bool wasTakenBack() const { return serial_ != 0 && !model.hasActivity(serial_); }

    const Model model;

private:
    using Answer = ether::albums::Answer;

    void ask(std::optional<Deed> deed, ServiceLine::Answered answered);
    void upload(Activity activity, std::size_t index);
    void settle(Activity activity, const Answer& answer);
    void waitByItself(Activity activity, const Error& refusal, double seconds, const Answer& answer);
    void place(const Download& download, const Path& fetched);
    void finish(const Answer& answer);
    void finishAfter(const Result<void>& stored, const Answer& answer = {});  // an error there means: try again

    ServiceLine& line_;
    const Done done_;
    bool isPoll_ = false, isDownload_ = false;
    std::int64_t serial_ = 0;  // of the activity, until it is settled
    Subscription question_;
    std::unique_ptr<chunkvault::Transfer> transfer_;
    Subscription incoming_;  // takes a download's own folder away
    Lifetime lifetime_;
};

}  // namespace glimvar
