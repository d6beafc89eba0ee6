#pragma once

#include <set>

#include "Daemon/flicket/archive/ZipperJob.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/crypto/Sha256.h"
#include "platform/kondu/Peer.h"

// Lists what the sending app may read of its items, and writes that as an archive into the stream. Whatever
// cannot be listed or opened is left out, and counted. Until the receiver's user has accepted, it goes only a little
// ahead: over there all that nobody has accepted shares a limited room.
class ArchivingJob final : public ZipperJob {
public:
    struct Order {
        std::vector<Path> sourceFiles;
        std::set<Path> skipReadableCheckFiles;
        kondu::Peer client;
        std::string compressionType;
    };

    ArchivingJob(Order order, std::shared_ptr<BoundPair> stream, std::shared_ptr<ZipperEvents> events)
        : ZipperJob(Direction::write, std::move(stream), std::move(events)), order_(std::move(order)) {}

private:
    Result<std::vector<Path>> copy() override;
    Result<void> willReadOn(const std::string& path, const Descriptor& file, ByteView latest,
                            std::int64_t bytes) override;
    void fileFinished(const std::string& path, const std::string& place, ArchiveEntry::Type type,
                      std::int64_t size) override;
    void fileError(const std::string& path, const Error& error) override;
    void leaveOut(std::string_view path);
    bool waitAtEndOfHeadStart(std::int64_t bytes);

    Result<void> initQuelbWithFiles();
    bool mayRead(const Path& file) const;
    void addFileURLToQuelb(const Path& file, const std::string& path);
    Result<void> writeThroughCodec();
    Result<void> writeDirectly(ArchiveFormat format);

    const Order order_;
    Path base_;
    std::vector<std::string> manifest_;
    std::int64_t totalBytes_ = 0;
    std::int64_t takenOverThere_ = 0;  // by the entries that are finished
    std::int64_t headStart_ = kFlicketHeadStartBytes;
    Sha256 partialFile_;   // what has left of the file that the head start ends in
    bool useZip_ = false;  // a file is too large for cpio
    std::vector<Path> topLevelFiles_;
};
