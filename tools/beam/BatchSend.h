#pragma once

#include "platform/queues/Timer.h"
#include "tools/beam/Batch.h"
#include "tools/beam/ProgressLine.h"
#include "vuvidir/SFLeftOutItems.h"
#include "vuvidir/SFNode.h"
#include "vuvidir/SFOperation.h"

// Sends one batch with one operation, and tells the user how it goes and how it ends. Lives on the main queue.
class BatchSend {
public:
    enum class Arrived { nothing, part, all };
    using Ended = std::function<void(Arrived)>;  // once, later; may destroy this object

    // Without an app's bundle identifier it sends as `beam`.
    BatchSend(Batch batch, Batch::Contents contents, const SFNodeRef& receiver, const std::string& app, Ended ended);

    std::string interruptedText() const;

private:
    void handle(SFOperationEvent event, const Dictionary& results);
    void tellOfConversions(const Dictionary& results);
    void tellOfOffer();
    void finish(const SFLeftOutItems& leftOut);
    std::string failureText(const Error& error) const;
    std::string noAnswerText() const;
    std::string offerText() const;
    void end(std::string_view text, Arrived arrived = Arrived::nothing);

    const Batch batch_;
    const Batch::Contents contents_;
    const std::string receiver_;
    const Ended ended_;
    std::vector<Path> toConvert_;  // until the person has been told
    Batch offered_ = batch_;       // with converted files in the places of the originals
    std::uint64_t offeredBytes_ = contents_.bytes;
    bool toldOfOffer_ = false, hasArrived_ = false;
    std::optional<Instant> askedAt_, acceptedAt_, progressAt_;
    ProgressLine progress_{"sent"};
    Timer limit_;              // until the receiver has accepted
    const bool isAlwaysSeen_;  // also while nobody there can answer
    Timer hint_;
    SFOperation operation_;
};
