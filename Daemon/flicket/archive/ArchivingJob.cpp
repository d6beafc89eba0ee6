#include "Daemon/flicket/archive/ArchivingJob.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/FileHelpers.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

namespace {

// "./a" and "./a/b" for "./a/b/c".
std::vector<std::string> foldersAbove(const std::string& path) {
    std::vector<std::string> folders;
    for (std::size_t slash = path.find('/'); (slash = path.find('/', slash + 1)) != path.npos;)
        folders.push_back(path.substr(0, slash));
    return folders;
}

bool beginsWith(const Descriptor& file, std::int64_t size, const Bytes& digest) {
    Sha256 present;
    Bytes buffer(1 << 20);
    for (std::int64_t place = 0; place < size;) {
        const std::size_t wanted = std::min<std::int64_t>(buffer.size(), size - place);
        const ssize_t found = TEMP_FAILURE_RETRY(pread(file.get(), buffer.data(), wanted, place));
        if (found <= 0) return false;
        present.add(ByteView(buffer).first(found));
        place += found;
    }
    return present.finish() == digest;
}

}  // namespace

Result<std::vector<Path>> ArchivingJob::copy() {
    TRY(initQuelbWithFiles());
    if (manifest_.size() == 1) {
        flicket_log.error("SDFlicketFileZipper::startQuelbCopy file count zero");
        return posixError(posix::noSuchFile);
    }
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const bool uncompressed = monitor->disableCompression();
    const bool createZip = useZip_ || (!uncompressed && monitor->enableZip());
    events_->started(createZip, totalBytes_);

    if (createZip) {
        flicket_log.notice("Flicket is using Zip compression");
        TRY(writeDirectly(ArchiveFormat::zip));
    } else if (order_.compressionType == kHTTPCompressionTypeBlockZip) {
        // The upload's content type promises chunks, also where compression is switched off.
        if (uncompressed) compressionEngine_->storeOnly();
        TRY(writeThroughCodec());
    } else {
        TRY(writeDirectly(uncompressed ? ArchiveFormat::cpio : ArchiveFormat::gzipCpio));
    }
    return topLevelFiles_;
}

Result<void> ArchivingJob::initQuelbWithFiles() {
    const auto base = copyCommonParent(order_.sourceFiles);
    if (!base) {
        flicket_log.error("SDFlicketFileZipper::initQuelbWithFiles failed");
        return posixError(posix::invalidArgument);
    }
    base_ = *base;
    manifest_ = {"."};

    std::set<std::string> sources, added;
    for (const Path& file : order_.sourceFiles) sources.insert(createRelativePath(file, base_));
    for (const Path& file : order_.sourceFiles) {
        const std::string path = createRelativePath(file, base_);
        const std::vector<std::string> folders = foldersAbove(path);
        const bool liesInAnother = std::ranges::any_of(folders, [&](auto& folder) { return sources.contains(folder); });
        if (liesInAnother) continue;
        if (!mayRead(file)) {
            leaveOut(path);
            continue;
        }
        if (!added.insert(path).second) continue;
        for (const std::string& folder : folders)
            if (added.insert(folder).second) manifest_.push_back(folder);
        addFileURLToQuelb(file, path);
    }
    return quelbCopier_.checkNotCancelled();
}

bool ArchivingJob::mayRead(const Path& file) const {
    return order_.skipReadableCheckFiles.contains(file) || isReadable(file, order_.client);
}

void ArchivingJob::addFileURLToQuelb(const Path& file, const std::string& path) {
    struct stat status;
    if (!quelbCopier_.checkNotCancelled()) return;
    // A receiver refuses the whole archive for one entry that lies too deep.
    if (!normalArchivePath(path) || lstat(file.c_str(), &status)) return leaveOut(path);
    manifest_.push_back(path);
    if (S_ISREG(status.st_mode)) {
        totalBytes_ += status.st_size;
        useZip_ |= status.st_size > cpioFileSizeMax;
    }
    if (!S_ISDIR(status.st_mode)) return;

    // Of a symbolic link only its own text is sent, wherever it leads.
    std::error_code problem, ignored;
    for (std::filesystem::directory_iterator child(file, problem), end; child != end; child.increment(problem)) {
        const std::string childPath = path + "/" + child->path().filename().native();
        child->is_symlink(ignored) || mayRead(*child) ? addFileURLToQuelb(*child, childPath) : leaveOut(childPath);
    }
    if (problem) leaveOut(path);
}

void ArchivingJob::fileError(const std::string& path, const Error& error) {
    ZipperJob::fileError(path, error);
    if (path != ".") leaveOut(path);  // the folder above the items is not one of them
}

void ArchivingJob::leaveOut(std::string_view path) { leftOut_.add(path.starts_with("./") ? path.substr(2) : path); }

Result<void> ArchivingJob::writeThroughCodec() {
    startCodec();
    TRY(quelbCopier_.archive(base_, manifest_, ArchiveFormat::cpio,
                             [this](ByteView data) { return compressionEngine_->write(data); }));
    if (topLevelFiles_.empty()) return noFilesWereFound();
    return compressionEngine_->finish();
}

Result<void> ArchivingJob::writeDirectly(ArchiveFormat format) {
    Bytes gathered;  // headers and small files would each travel alone
    TRY(quelbCopier_.archive(base_, manifest_, format, [&](ByteView data) {
        append(gathered, data);
        return gathered.size() < kFlicketStreamBufferSize ? Error{} : stream_->write(std::exchange(gathered, {}));
    }));
    if (topLevelFiles_.empty()) return noFilesWereFound();
    if (!gathered.empty()) TRY(stream_->write(std::move(gathered)));
    stream_->closeWriter();
    return {};
}

// While the question stands, people go on working. What follows must belong to what has left.
Result<void> ArchivingJob::willReadOn(const std::string& path, const Descriptor& file, ByteView latest,
                                      std::int64_t bytes) {
    if (headStart_ == INT64_MAX) return {};
    if (bytes == std::ssize(latest)) partialFile_ = Sha256();
    partialFile_.add(latest);
    if (!waitAtEndOfHeadStart(takenOverThere_ + bytes)) return {};
    return beginsWith(file, bytes, partialFile_.finish()) ? Error{}
                                                          : changedMeanwhileError(Path(path).filename().native());
}

// Answers whether this was its end.
bool ArchivingJob::waitAtEndOfHeadStart(std::int64_t bytes) {
    if (bytes < headStart_) return false;
    mayGoOn_.wait();
    headStart_ = INT64_MAX;
    return true;
}

void ArchivingJob::fileFinished(const std::string& path, const std::string&, ArchiveEntry::Type, std::int64_t size) {
    events_->entryFinished(size);
    if (path.rfind('/') == 1) {
        topLevelFiles_.push_back(base_ / Path(path).filename());
        events_->topLevelItemFinished();
    }
    compressionEngine_->fileComplete();
    waitAtEndOfHeadStart(takenOverThere_ += ArchiveCopier::spaceOfAnEntry + size);
}
