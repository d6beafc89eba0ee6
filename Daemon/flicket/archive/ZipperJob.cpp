#include "Daemon/flicket/archive/ZipperJob.h"

#include "Daemon/flicket/support/FlicketFiles.h"
#include "vuvidir/Logs.h"

ZipperJob::ZipperJob(Direction direction, std::shared_ptr<BoundPair> stream, std::shared_ptr<ZipperEvents> events)
    : direction_(direction),
      stream_(std::move(stream)),
      compressionEngine_(std::make_shared<SDFlicketCompressor>(Program::current(), direction, stream_)),
      events_(std::move(events)) {}

void ZipperJob::run() {
    const Result<std::vector<Path>> items = copy();
    if (!items) {
        // The event first: whoever sees the stream fail then knows why.
        events_->failed(items.error());
        return compressionEngine_->fail(items.error());
    }
    Array urls;
    for (const Path& item : *items) urls.push_back(fileURLForPath(item));
    events_->finished(std::move(urls));
}

void ZipperJob::userAccepted() {
    events_->userAccepted();
    mayGoOn_.signal();
}

void ZipperJob::cancel() {
    quelbCopier_.cancel();
    compressionEngine_->fail(posixError(posix::cancelled));
    mayGoOn_.signal();
}

void ZipperJob::startCodec() {
    flicket_log.notice("Flicket is using adaptive compression");
    Program::current().background([codec = compressionEngine_, direction = direction_] {
        Program::current().engine.blocking([&] {
            direction == Direction::write ? codec->executeWriteWithAdaptiveCompression()
                                          : codec->executeReadWithAdaptiveCompression();
        });
    });
}

void ZipperJob::fileProgress(const std::string&, std::int64_t bytes) { events_->entryProgress(bytes); }

// A stranger can cause this for every entry, so it stays out of the log unless that is turned up.
void ZipperJob::fileError(const std::string& path, const Error& error) {
    flicket_log.write(direction_ == Direction::write ? logLevel::error : logLevel::debug,
                      "SDFlicketFileZipper::quelbCopierFileErrorPtr - %s, errno = %d (%s)",
                      {path, error.code, error.text});
}

void ZipperJob::fatalError(const Error& error) {
    flicket_log.error("SDFlicketFileZipper::quelbCopierFatalErrorPtr - %s", error.text);
}

void ZipperJob::fatalFileError(const std::string& path, const Error& error) {
    flicket_log.error("SDFlicketFileZipper::quelbCopierFatalFileErrorPtr - %s (%d)", path, error.code);
}

Error noFilesWereFound() {
    flicket_log.error("SDFlicketFileZipper::No files were found");
    return posixError(posix::noSuchFile);
}
