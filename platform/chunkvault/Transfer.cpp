/*
 * Moves one file between the device and the storage over a channel of its own. A transfer first
 * waits in a row shared by the program, and when its turn comes it makes the client, whose
 * handlers drive the rest: connected sends the opening message, received answers pieces or ends
 * the transfer, and lost becomes networkDown. Upload and download count bytes in moved_ and hash
 * them in digest_, so pieces must be handled in file order. Success, failure and cancelling all
 * end in finish(), which closes the channel, gives the turn back and queues the completion.
 */
#include "platform/chunkvault/Transfer.h"

#include <sys/stat.h>

#include <list>
#include <mutex>

#include "platform/chunkvault/StorageMessages.h"
#include "platform/queues/Program.h"

namespace chunkvault {

namespace storage = ether::storage;

namespace {

// Lets so many of a program's transfers run that their pieces cannot fill its line. For any thread.
class Turns : public std::enable_shared_from_this<Turns> {
public:
    // The entry stays in the row while its transfer runs, and an emptied task marks it as started.
    // Cancelling the subscription erases it, waiting or running, and lets the next one in.
    Subscription await(std::shared_ptr<Queue> queue, Task begin) {
        const std::lock_guard lock(mutex_);
        const auto place = row_.insert(row_.end(), {std::move(queue), std::move(begin)});
        admitLocked();
        return Subscription(weakly(this, [place](Turns& self) {
            const std::lock_guard lock(self.mutex_);
            self.row_.erase(place);
            self.admitLocked();
        }));
    }

private:
    // With at most two unanswered pieces of 1 MiB each, four uploads have no more than 8 MiB under
    // way.
    static constexpr int runningMax = 4;

    void admitLocked() {
        auto next = row_.begin();
        for (int place = 0; place < runningMax && next != row_.end(); ++place, ++next)
            if (next->second) next->first->async(std::exchange(next->second, nullptr));
    }

    std::mutex mutex_;
    std::list<std::pair<std::shared_ptr<Queue>, Task>> row_;
};

// What the storage says is about its own disk, not about the device's.
Error errorFromStorage(int code) {
    return posixError(posix::Code{code}, code == posix::noSpace ? "the neighbourhood has no room for it" : "");
}

}  // namespace

bool isLackOfNetwork(const Error& error) { return error.is(posix::domain, posix::networkDown); }

Transfer::Transfer(std::shared_ptr<Queue> queue, Receipt receipt, Descriptor file, Handlers handlers)
    : queue_(std::move(queue)), receipt_(std::move(receipt)), file_(std::move(file)), handlers_(std::move(handlers)) {}

std::unique_ptr<Transfer> Transfer::upload(std::shared_ptr<Queue> queue, Descriptor file, Keep keep,
                                           Handlers handlers) {
    // make_unique cannot reach the private constructor.
    std::unique_ptr<Transfer> made(new Transfer(std::move(queue), {}, std::move(file), std::move(handlers)));
    Transfer& self = *made;
    self.open(
        [&self, keep]() -> Result<void> {
            struct stat status;
            if (fstat(self.file_.get(), &status)) return errnoError(errno);
            if (!S_ISREG(status.st_mode)) return posixError(posix::invalidArgument, "it is no regular file");
            // With size 0, sendPieces() sends nothing, and the answer to Upload alone ends the
            // transfer.
            self.receipt_.size = status.st_size;
            self.storage_->send(storage::Upload{self.receipt_.size, keep == Keep::untilRemoved});
            return self.sendPieces();
        },
        std::bind_front(&Transfer::receivedInUpload, &self));
    return made;
}

std::unique_ptr<Transfer> Transfer::download(std::shared_ptr<Queue> queue, Receipt receipt, Descriptor file,
                                             Handlers handlers) {
    std::unique_ptr<Transfer> made(
        new Transfer(std::move(queue), std::move(receipt), std::move(file), std::move(handlers)));
    Transfer& self = *made;
    self.open(
        [&self] {
            self.storage_->send(storage::Fetch{self.receipt_});
            return Result<void>();
        },
        std::bind_front(&Transfer::receivedInDownload, &self));
    return made;
}

std::unique_ptr<Transfer> Transfer::remove(std::shared_ptr<Queue> queue, Receipt receipt, Handlers handlers) {
    std::unique_ptr<Transfer> made(new Transfer(std::move(queue), std::move(receipt), {}, std::move(handlers)));
    Transfer& self = *made;
    self.open(
        [&self] {
            self.storage_->send(storage::Remove{self.receipt_});
            return Result<void>();
        },
        [&self](const ether::Frame&) {
            // open() has already turned a code into an error, so a frame that gets here means
            // success.
            self.finish(self.receipt_);
            return Result<void>();
        });
    return made;
}

void Transfer::open(std::function<Result<void>()> begin, std::function<Result<void>(const ether::Frame&)> received) {
    const auto goOnUnless = [this](const Error& error) {
        if (error) finish(error);
    };
    const ether::Client::Handlers handlers{
        .connected = [=] { goOnUnless(begin().error()); },
        .received =
            [=](const ether::Frame& frame) {
                const int code = frame.as<storage::Done>().value_or(storage::Done()).code;
                goOnUnless(code ? errorFromStorage(code) : received(frame).error());
            },
        .lost = [=](const Error& error) { goOnUnless(posixError(posix::networkDown, error.text)); }};
    turn_ = Program::current().shared<Turns>()->await(queue_, lifetime_.guard([this, handlers] {
        // The task may already be queued when cancel() gives up the turn; without this test a
        // finished transfer would still connect.
        if (turn_) storage_.emplace(ether::ServiceID::storage, queue_, handlers);
    }));
}

Result<void> Transfer::sendPieces() {
    // A file of 4 MiB and one byte goes as four full pieces and one of a byte: two leave at once,
    // and each Taken lets another follow.
    for (; moved_ < receipt_.size && unanswered_ < storage::unansweredPiecesMax; ++unanswered_) {
        const storage::Piece piece = TRY(storage::Piece::read(file_.get(), moved_, receipt_.size));
        digest_.add(piece.data);
        moved_ += piece.data.size();
        storage_->send(piece);
    }
    return {};
}

Result<void> Transfer::receivedInUpload(const ether::Frame& frame) {
    if (const auto stored = frame.as<storage::Stored>()) {
        if (stored->signature != digest_.finish()) return posixError(posix::badMessage, "other bytes were stored");
        finish(Receipt(*stored));
    } else if (frame.as<storage::Taken>()) {
        --unanswered_;
        // Counts each unanswered piece as a full one, so progress may lag but not run ahead: with
        // 2 MiB sent and one piece unanswered it reports 1 MiB. The min keeps short pieces from
        // wrapping the difference below zero.
        reportProgress(moved_ - std::min<std::uint64_t>(moved_, unanswered_ * storage::pieceSizeMax));
        return sendPieces();
    }
    return {};
}

Result<void> Transfer::receivedInDownload(const ether::Frame& frame) {
    const Error wrong = posixError(posix::badMessage, "the bytes are not those of the signature");
    if (const auto piece = frame.as<storage::Piece>()) {
        // This check keeps moved_ at or below size, so the subtraction cannot wrap.
        if (piece->data.size() > receipt_.size - moved_) return wrong;
        TRY(writeAll(file_.get(), piece->data));
        digest_.add(piece->data);
        reportProgress(moved_ += piece->data.size());
        storage_->send(storage::Taken{});
    } else if (frame.as<storage::Done>()) {
        if (moved_ != receipt_.size || digest_.finish() != receipt_.signature) return wrong;
        int problem = 0;
        // Comes before finish(), because the completion promises a synced file. errno is read
        // inside the lambda, before other calls can overwrite it.
        queue_->engine.blocking([&] { problem = fdatasync(file_.get()) ? errno : 0; });
        if (problem) return errnoError(problem);
        finish(receipt_);
    }
    return {};
}

void Transfer::reportProgress(std::uint64_t done) {
    if (handlers_.progress)
        queue_->async(
            lifetime_.guard([progress = handlers_.progress, done, total = receipt_.size] { progress(done, total); }));
}

void Transfer::finish(Result<Receipt> outcome) {
    storage_.reset();
    turn_.cancel();
    // A second call, such as cancel() after the end, finds the completion gone and reports
    // nothing. Queueing it lets the completion destroy the transfer while none of its methods is
    // running.
    if (auto completion = std::exchange(handlers_.completion, nullptr))
        queue_->async(lifetime_.guard(
            [completion = std::move(completion), outcome = std::move(outcome)] { completion(outcome); }));
}

}  // namespace chunkvault
