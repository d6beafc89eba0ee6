#pragma once

#include "Daemon/flicket/archive/ReceivedItems.h"
#include "Daemon/flicket/archive/SpaceBudget.h"
#include "Daemon/flicket/archive/ZipperJob.h"

// Extracts the stream into a temporary folder, and only when the archive was whole moves the announced items into
// the destination. Before its last event it has removed all else that it made.
class ExtractionJob final : public ZipperJob {
public:
    struct Order {
        Path destination;
        Array placeholderFiles;
        ReceivedItems::Placeholders placeholders;
        std::function<void(Array placeholderFiles)> placeholdersCreated;  // on the working thread
        std::int64_t totalBytes;
        std::string compressionType;
        std::shared_ptr<SpaceBudget> budget;
    };

    ExtractionJob(Order order, std::shared_ptr<BoundPair> stream, std::shared_ptr<ZipperEvents> events)
        : ZipperJob(Direction::read, std::move(stream), std::move(events)), order_(std::move(order)) {}

private:
    Result<std::vector<Path>> copy() override;
    void fileFinished(const std::string& path, const std::string& place, ArchiveEntry::Type type,
                      std::int64_t size) override;
    void fatalFileError(const std::string& path, const Error& error) override;
    Result<void> willUseSpace(std::int64_t bytes) override;

    Result<std::vector<Path>> receiveInTemporaryFolder();
    Result<std::vector<Path>> receive(const Path& tempFolder);
    Result<void> extract(const Path& tempFolder);

    const Order order_;
    std::optional<ReceivedItems> items_;
    Error notSaved_;  // the file that the disk has refused
};
