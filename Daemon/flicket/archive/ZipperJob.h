#pragma once

#include "Daemon/flicket/archive/SDFlicketCompressor.h"
#include "Daemon/flicket/archive/ZipperEvents.h"
#include "platform/archive/ArchiveCopier.h"
#include "platform/queues/Semaphore.h"
#include "vuvidir/SFLeftOutItems.h"

// The work of one zipper, in one of its two roles. It is made on the main queue, runs as one blocking task in the
// background, and never waits for the main queue.
class ZipperJob : protected ArchiveObserver {
public:
    void run();           // ends with exactly one of the two last events
    void userAccepted();  // these two from any thread
    void cancel();
    const SFLeftOutItems& leftOut() const { return leftOut_; }  // after the last event

protected:
    using Direction = SDFlicketCompressor::Direction;

    ZipperJob(Direction direction, std::shared_ptr<BoundPair> stream, std::shared_ptr<ZipperEvents> events);

    virtual Result<std::vector<Path>> copy() = 0;  // answers the top-level items
    void startCodec();

    void fileProgress(const std::string& path, std::int64_t bytes) override;
    void fileError(const std::string& path, const Error& error) override;
    void fatalError(const Error& error) override;
    void fatalFileError(const std::string& path, const Error& error) override;

    const Direction direction_;
    const std::shared_ptr<BoundPair> stream_;
    const std::shared_ptr<SDFlicketCompressor> compressionEngine_;  // idle unless the type is "blockzip"
    const std::shared_ptr<ZipperEvents> events_;
    ArchiveCopier quelbCopier_{*this};
    SFLeftOutItems leftOut_;
    const Semaphore mayGoOn_;  // with the acceptance, or to end
};

Error noFilesWereFound();
