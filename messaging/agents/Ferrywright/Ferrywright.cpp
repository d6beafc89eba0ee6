/*
 * Serves requests to send and receive attachments, to cancel sends and to prewarm. Each becomes a
 * Job in inFlight_, and its list iterator travels through the callbacks until the job is erased. A
 * send goes from the sandbox file, through encryption if asked, to the upload and the reply; a
 * receive goes from the download, through decryption if there is a key, to the reply. The job
 * holds a launcher transaction for as long as it lives, and a transfer that leaves the list empty
 * starts the idle timer.
 */
#include "messaging/agents/Ferrywright/Ferrywright.h"

#include "messaging/agents/Ferrywright/FerrywrightController.h"
#include "messaging/agents/Ferrywright/IMTransferEncryptionController.h"
#include "messaging/agents/common/AgentService.h"
#include "platform/chatterbase/Folders.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/LaunchEvents.h"
#include "platform/queues/Catching.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"

using namespace ferrywright;
using chunkvault::Receipt;

namespace {

constexpr Log transfer_log{"Transfer"}, transferAgent_log{"TransferAgent"};
constexpr Duration idleDelay = 10s, prewarmSpan = 10s;
// That is 524,288,000 bytes, which still fits an int before it is widened.
constexpr std::uint64_t logDumpSizeMax = 500 << 20;

// Lives on the main queue, and so does its engine: requests end one at a time. Only the ciphers have another queue.
class TransferAgent {
public:
    TransferAgent() {
        // A folder that cannot be removed does not keep the agent from starting.
        std::error_code ignored;
        remove_all(ownFolder_, ignored);  // what an earlier life has left
    }

private:
    // A request, from its arrival until it ends.
    struct Job {
        Request request;
        kondu::Message message;
        std::shared_ptr<kondu::Connection> client;
        Subscription transaction;
        bool cancelled = false;
        // Filled in step by step, so a failed send still reports what was known by then, such as
        // the file size.
        SendReply sendReply;
        std::optional<Path> encryptedFile;  // a send's
    };
    using JobPlace = std::list<Job>::iterator;

    // The flag tells a service that was lost while serving from one that never got its name.
    static void serviceLost(bool wasServing) {
        wasServing ? warning_log.warning("Ferrywright auth port died")
                   : warning_log.warning("Ferrywright: Could not create server with name %{public}s", serviceName);
    }

    void received(kondu::Message message, const std::shared_ptr<kondu::Connection>& client) {
        // Iterators of a std::list stay valid while other jobs come and go, so callbacks may hold
        // this one until its own job is erased.
        const JobPlace job = inFlight_.insert(inFlight_.end(), {recordFields::decode<Request>(message.body),
                                                                std::move(message), client, line_->beginTransaction()});
        // A handler may have erased the job before it fails, and the iterator would then be dead.
        // The address is only compared, so a job that is already gone simply matches nothing.
        const Job* const added = &*job;
        const Request& request = job->request;
        // The order decides when several flags are set: prewarm wins over cancelSend, and that
        // over isSend. A request with none of them is a receive.
        const auto serve = request.prewarm      ? &TransferAgent::prewarm
                           : request.cancelSend ? &TransferAgent::cancelSend
                           : request.isSend     ? &TransferAgent::send
                                                : &TransferAgent::receive;
        if (const Result<void> served = catching([&] { (this->*serve)(job); }); !served) {
            warning_log.warning("Agent exception caught on main thread: %@", served.error());
            simulateCrashReport(warning_log, served.error());
            inFlight_.remove_if([added](const Job& each) { return &each == added; });
        }
    }

    // The line to the neighbourhood is open while it has a client.
    void prewarm(JobPlace job) {
        transferAgent_log.info("Transfer agent received prewarm messagge");
        const auto warm = std::make_shared<ether::Client>(ether::ServiceID::storage, queue_, ether::Client::Handlers());
        // Nothing replies to a prewarm, so message and client can go at once. The job itself stays
        // in the list for its transaction, and the closure below keeps the storage client alive,
        // until the timer fires after 10 seconds.
        job->message = {};
        job->client.reset();
        queue_->after(prewarmSpan, lifetime_.guard([this, job, warm] { inFlight_.erase(job); }));
    }

    void cancelSend(JobPlace job) {
        // This refers into the job, which is why the job is erased last.
        const std::string& transferID = job->request.transferID;
        transfer_log.info("Requesting send cancel %@", transferID);
        // Marks every job with this ID, the cancel's own included, which does no harm because only
        // upload reads the flag.
        for (Job& each : inFlight_) each.cancelled |= each.request.transferID == transferID;  // it may be encrypting
        // The engine does not complete a transfer inside this call, so the cancelled send keeps
        // its job and ends later through completeSend, with a reply of its own.
        engine_.cancelSendTransferID(transferID);
        inFlight_.erase(job);
    }

    void send(JobPlace job) {
        const Request& request = job->request;
        // The cipher work is stored in a std::function, which must be copyable, so the open file
        // is shared rather than moved into it.
        const auto file = std::make_shared<Result<OpenFile>>(sandbox_.open(request.transferURL));
        // A file that could not be opened counts as size 0 here. It passes the limit and is
        // reported by upload, which looks at the error.
        const std::uint64_t size = *file ? (*file)->size : 0;
        transfer_log.info("File attributes are: %@  (error: %@)", size, file->error());
        job->sendReply.fileSize = size;

        const bool isLogDump = request.userInfo.to<Dictionary>().value_or(Dictionary()).get("fromLogDump", false);
        // The larger limit needs both the client's flag and an internal build; either one alone
        // leaves fileSizeMax in force.
        const std::uint64_t limit = isLogDump && Facts().get(facts::internalBuild) ? logDumpSizeMax : fileSizeMax;
        if (size > limit) {
            transfer_log.info("  ** File is too large - failing, over max size of: %llu", limit);
            return completeSend(job, Error{std::string(HauldockErrorDomain), fileTooLargeCode});
        }
        transfer_log.info(" => File passes file size restrictions");
        transfer_log.info(request.encryptFile ? "Sending file for encryption" : "Sending file directly");
        if (!request.encryptFile || !*file)
            return upload(job, std::move(*file), "Update progress update (%llu of %llu)");

        // The cipher is set up from the key alone, so a repeated key would repeat its key stream.
        // Each encrypted send therefore draws a new one.
        const Bytes key = device_.random.bytes(keySize);
        const Path output = ownFolder_ / device_.random.uuid().text();
        // Captures the folders, file, key and path but not the agent, since this runs on the
        // cipher queue while the agent's state belongs to the main queue.
        const auto encrypt = [own = own_, file, key, output]() -> Result<void> {
            return IMTransferEncryptionController::encryptURL(**file, key, TRY(own.create(output)));
        };
        onCipherQueue(encrypt, [this, job, key, output](const Error& error) {
            if (error) {
                job->sendReply.additionalErrorInfo = "The file could not be encrypted: " + error.text;
                return completeSend(job, error);
            }
            // Key and path are recorded only now, so a failed encryption neither hands out a key
            // nor names a file to clean up.
            job->sendReply.encryptionKey = key;
            job->encryptedFile = output;
            upload(job, own_.open(output), "Upload progress update (%llu of %llu)");
        });
    }

    void upload(JobPlace job, Result<OpenFile> file, const char* progressLine) {
        // The one way out of upload: an unreadable file, an earlier cancel and the engine's own
        // outcome all end in completeSend.
        const auto uploaded = [this, job](const Result<Receipt>& outcome) {
            job->sendReply.additionalErrorInfo = outcome.error().text;
            completeSend(job, outcome);
        };
        if (!file) {
            warning_log.warning("Transfer: Error reading attributes of file %@ (%@)",
                                job->encryptedFile.value_or(job->request.transferURL), file.error());
            return uploaded(file.error());
        }
        // For an encrypted send this replaces the plain size with that of the uploaded file, which
        // is longer by the 32-byte tag: 1000 bytes become 1032.
        job->sendReply.fileSize = file->size;
        // A cancel that came during the encryption found no transfer in the engine, so it takes
        // effect here, before one starts.
        if (job->cancelled) return uploaded(posixError(posix::cancelled));
        engine_.sendFilePath(std::move(*file), job->request.transferID, progressOf(job, progressLine), uploaded);
    }

    void completeSend(JobPlace job, const Result<Receipt>& outcome) {
        SendReply& reply = job->sendReply;
        reply.success = static_cast<bool>(outcome);
        reply.error = outcome.error();
        if (outcome)
            std::tie(reply.ownerID, reply.requestURLString, reply.signature) =
                std::tie(outcome->owner, outcome->url, outcome->signature);
        job->message.reply(recordFields::encode(reply));
        transfer_log.info("Cleaning up encrypted attachment path: %@", job->encryptedFile);
        // Empty for a file sent directly, so the client's own file is left alone.
        if (job->encryptedFile) cleanUp(own_, *job->encryptedFile);
        endTransfer(job);
    }

    void receive(JobPlace job) {
        const Request& request = job->request;
        const bool isEncrypted = !request.decryptionKey.empty();
        // An encrypted download gets a random name beside the final path, so receivePath itself
        // only ever gets decrypted content. For a receivePath of a/b.jpg the download lies in a,
        // under a UUID with the ending .encrypted.
        const Path path = isEncrypted ? _randomSimilarFilePathAsPath(request.receivePath) : Path(request.receivePath);
        const auto downloaded = [this, job, path, isEncrypted](const Result<Receipt>& outcome) {
            if (outcome && isEncrypted) return decrypt(job, path);
            replyToReceive(
                job,
                {static_cast<bool>(outcome), outcome.error(), outcome.error().text, {}, outcome ? path.native() : ""});
            endTransfer(job);
        };
        Result<NewFile> file = sandbox_.create(path);
        // Without a file to write to, no download starts, but the client still gets its reply and
        // the job its end.
        if (!file) return downloaded(file.error());
        engine_.receiveFileTransfer({request.urlString, request.ownerID, request.signature, request.fileSize},
                                    std::move(*file), progressOf(job, "Download progress update (%llu of %llu)"),
                                    downloaded);
    }

    Path _randomSimilarFilePathAsPath(Path path) const {
        return path.replace_filename(device_.random.uuid().text() + ".encrypted");
    }

    void decrypt(JobPlace job, const Path& download) {
        // Works on copies of the folders and the request, because the job may be touched only on
        // the main queue.
        const auto work = [sandbox = sandbox_, download, request = job->request]() -> Result<void> {
            const OpenFile encrypted = TRY(sandbox.open(download));
            return IMTransferEncryptionController::decryptURL(encrypted, request.decryptionKey,
                                                              TRY(sandbox.create(request.receivePath)));
        };
        onCipherQueue(work, [this, job, download](const Error& error) {
            if (error) warning_log.warning("Could not decrypt %@: %@", download, error);
            // The client cannot find that out afterwards, and would give up a file that is sound.
            const bool lacksRoom =
                error.is(posix::domain, posix::noSpace) || error.is(posix::domain, posix::quotaExceeded);
            replyToReceive(job, {.success = !error,
                                 .error = lacksRoom ? error : Error(),
                                 .path = error ? "" : job->request.receivePath});
            // After a failed decryption the download is kept, so a full disk does not cost the
            // client the file.
            if (!error) cleanUp(sandbox_, download);
            endTransfer(job);
        });
    }

    static void replyToReceive(JobPlace job, ReceiveReply reply) {
        reply.transferID = job->request.transferID;
        // With this setting on, the transfer has already run its course; only the answer is turned
        // into a failure.
        if (Defaults("Ferrywright").boolean("FailAttachmentDownload").value_or(false)) {
            warning_log.warning("************* Failed attachment download is on ***********************");
            reply.success = false;
            reply.error = {"com.velmar.private.FerrywrightForcedFailure", 0};
        }
        job->message.reply(recordFields::encode(reply));
    }

    static FerrywrightController::Progressed progressOf(JobPlace job, const char* line) {
        // Holds the connection and not the job, so a progress report does not depend on the job
        // still being in the list.
        return [client = job->client, line](const Progress& progress) {
            transfer_log.info(line, progress.transferredBytes, progress.totalBytes);
            client->send(recordFields::encode(progress));
        };
    }

    // Runs the work on the cipher queue, marked as blocking, and brings its error back to the main
    // queue, where done may use the jobs again. An empty error means success. The lifetime guard
    // ties done to the agent.
    void onCipherQueue(std::function<Result<void>()> work, std::function<void(const Error&)> done) {
        cipherQueue_->async([queue = queue_, work = std::move(work), done = lifetime_.guard(std::move(done))] {
            Error error;
            queue->engine.blocking([&] { error = work().error(); });
            queue->async(std::bind_front(done, error));
        });
    }

    // Both callers have sent their reply by now, so a failure is only logged.
    static void cleanUp(const SandboxFolders& folders, const Path& file) {
        if (const Result<void> removed = folders.remove(file); !removed)
            warning_log.warning("Error cleaning up encrypted attachment path: %@  error: %@", file, removed.error());
    }

    // After the clean-up: without the transaction the launcher may end the program.
    void endTransfer(JobPlace job) {
        // Read before the erase, which destroys the request.
        const bool wasReceive = !job->request.isSend;
        inFlight_.erase(job);
        if (!inFlight_.empty()) return;
        if (wasReceive) transfer_log.info("No Transfers remain, we will shut down in 10 seconds");
        // A new request may have come during the ten seconds, so the list is checked again before
        // the program ends.
        queue_->after(idleDelay, lifetime_.guard([this] {
            if (!inFlight_.empty()) return;
            transfer_log.info("Idle exiting, we're done here");
            line_->endWhenIdle();
        }));
    }

    Device& device_ = Device::current();
    const std::shared_ptr<Queue> queue_ = Program::current().mainQueue;
    const std::shared_ptr<Queue> cipherQueue_ = Program::current().makeQueue("IMTransferEncryptionController");
    const std::shared_ptr<kondu::LauncherLine> line_ = kondu::LauncherLine::current();
    const Path ownFolder_ = temporaryDirectory(device_) / "Ferrywright";
    const SandboxFolders sandbox_{{smsFolder(device_)}}, own_{{ownFolder_}};
    std::list<Job> inFlight_;
    FerrywrightController engine_{queue_};
    const Subscription launchEvents_ = handleLaunchEvents(queue_, [](const LaunchEvent&) {});
    AgentService service_{{.name = serviceName, .lost = serviceLost}, std::bind_front(&TransferAgent::received, this)};
    // Members are destroyed in reverse order, so being last makes this one go before the jobs and
    // queues that the guarded callbacks use.
    Lifetime lifetime_;
};

}  // namespace

void startFerrywright() {
    transfer_log.info("Ferrywright woke up");
    Program::current().shared<TransferAgent>();
}
