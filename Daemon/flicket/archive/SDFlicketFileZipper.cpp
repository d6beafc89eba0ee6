/*
 * Starts one archiving or extraction job in the background and ties it to its owner on the main
 * queue. zip() makes the stream that its job fills, while unzip() takes the stream and folder set
 * before. Both go through start(), which lets a job run once and cancels it if the program ends.
 * Events and placeholder names come back through weak references, so a late one finds nobody
 * instead of a dead zipper. budget_ outlives single steps: it counts from construction until
 * acceptance or destruction.
 */
#include "Daemon/flicket/archive/SDFlicketFileZipper.h"

#include "Daemon/flicket/archive/ArchivingJob.h"
#include "Daemon/flicket/archive/ExtractionJob.h"
#include "platform/queues/ProgramEnd.h"
#include "vuvidir/Logs.h"

namespace {

std::shared_ptr<ZipperEvents> eventsFor(SDFlicketFileZipper* zipper) {
    const auto deliver = [](SDFlicketFileZipper& self, SFOperationEvent event, const Value& property) {
        if (const auto delegate = self.delegate.lock()) delegate->fileZipper(self, event, property);
    };
    return std::make_shared<ZipperEvents>(Program::current().mainQueue, weakly(zipper, deliver));
}

}  // namespace

SDFlicketFileZipper::SDFlicketFileZipper(const Allowance::Claimant& sender)
    : budget_(std::make_shared<SpaceBudget>(allowanceFor<UnacceptedAllowance>(sender), sender)) {}

// The order matters: stop() waits for an extraction, so nothing is being written for this claim
// when it is given up.
SDFlicketFileZipper::~SDFlicketFileZipper() {
    stop();
    budget_->leaveAllowance();
}

void SDFlicketFileZipper::setPlaceholderFiles(Array files, CreationCompletionHandler creationCompletionHandler) {
    placeholderFiles_ = std::move(files);
    creationCompletionHandler_ = std::move(creationCompletionHandler);
}

void SDFlicketFileZipper::setDestination(const Path& folder) {
    // If the path cannot be resolved, for instance because the folder does not exist, it is used
    // as given.
    std::error_code problem;
    destination_ = canonical(folder, problem);
    if (problem) destination_ = folder;
    flicket_log.notice("Flicket destination set to %@", destination_);
}

void SDFlicketFileZipper::setUserAccepted() {
    // Needs no job, so acceptance before unzip() counts too.
    budget_->leaveAllowance();
    if (job_) job_->userAccepted();
}

bool SDFlicketFileZipper::exceededAllowance() const { return budget_->exceededAllowance(); }

void SDFlicketFileZipper::zip() {
    // Made before the job starts, so that copyReadStream() has it as soon as zip() returns.
    readStream_ = std::make_shared<BoundPair>(Program::current().engine, kFlicketStreamBufferSize);
    start(std::make_shared<ArchivingJob>(
        ArchivingJob::Order{sourceFiles, skipReadableCheckFiles, client, compressionType}, readStream_,
        eventsFor(this)));
}

void SDFlicketFileZipper::unzip() {
    CHECK(readStream_ && !destination_.empty());
    const auto tellOwner = weakly(this, [](SDFlicketFileZipper& self, const Array& files) {
        if (self.creationCompletionHandler_) self.creationCompletionHandler_(files);
    });
    ExtractionJob::Order order{
        .destination = destination_,
        .placeholderFiles = std::move(placeholderFiles_),
        .placeholders = shouldExtractImagesFromStirpics ? ReceivedItems::Placeholders::allFiles
                                                        : ReceivedItems::Placeholders::asAnnounced,
        .placeholdersCreated =
            [tellOwner](Array files) { Program::current().mainQueue->async(std::bind(tellOwner, std::move(files))); },
        .totalBytes = totalBytes,
        .compressionType = compressionType,
        .budget = budget_};
    // Must come before start(), which copies it for the task. zip() leaves it empty, so stop()
    // does not wait for an archive.
    extractionEnded_.emplace();
    start(std::make_shared<ExtractionJob>(std::move(order), readStream_, eventsFor(this)));
}

void SDFlicketFileZipper::start(std::shared_ptr<ZipperJob> job) {
    Program& program = Program::current();
    program.mainQueue->assertCurrent();
    // job_ is never reset, so a second zip() or unzip() ends here.
    CHECK(!job_);
    job_ = job;
    // Goes with the task, also with one that a program drops at its end.
    const auto tellEnd = std::make_shared<Subscription>([ended = extractionEnded_] {
        if (ended) ended->signal();
    });
    program.background([&program, job, tellEnd] {
        // Lives as long as the run, so a program that ends meanwhile cancels the job instead of
        // waiting for its stream.
        const Subscription untilDone = ProgramEnd::observe(program, [job] { job->cancel(); });
        program.engine.blocking([&] { job->run(); });
    });
}

const SFLeftOutItems& SDFlicketFileZipper::leftOut() const { return job_->leftOut(); }

void SDFlicketFileZipper::stop() {
    // Cancelled first, or the wait would last until the extraction ends by itself. The exchange
    // lets a second call, such as the destructor's, return without waiting.
    if (job_) job_->cancel();
    if (const auto ended = std::exchange(extractionEnded_, std::nullopt)) ended->wait();
}
