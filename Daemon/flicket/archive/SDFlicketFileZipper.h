#pragma once

#include <set>

#include "Daemon/flicket/archive/Allowance.h"
#include "platform/kondu/Peer.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Files.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFLeftOutItems.h"

class BoundPair;
class SDFlicketFileZipper;
class SpaceBudget;
class ZipperJob;

struct SDFlicketFileZipperDelegate {
    virtual ~SDFlicketFileZipperDelegate() = default;

    // On the main queue, in order, and never inside a call to the zipper. The delegate may drop the zipper here.
    //   Started        {kSFOperationUseZip, kSFOperationTotalBytesKey}
    //   Progress       {kSFOperationFilesCopiedKey, kSFOperationBytesCopiedKey, kSFOperationTimeRemainingKey}
    //   Finished       an Array of file URLs: the top-level items that were sent, or where the received ones lie
    //   ErrorOccurred  archive(error). isNotEnoughSpace(error) for a full disk and for too much before acceptance
    // Exactly one of the last two comes, and nothing after it.
    virtual void fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) = 0;
};

// Moves the payload of one transfer: zip() makes an archive stream of files, unzip() puts the announced items of such
// a stream into a folder. Its owner makes it with make_shared, sets the fields of its role, and calls one of the two,
// once. Lives on the main queue; the work is done in the background.
class SDFlicketFileZipper : public std::enable_shared_from_this<SDFlicketFileZipper> {
public:
    using CreationCompletionHandler = std::function<void(const Array& placeholderFiles)>;

    // An extraction is the sender's claim until its acceptance.
    explicit SDFlicketFileZipper(const Allowance::Claimant& sender = {});
    ~SDFlicketFileZipper();  // stops

    std::weak_ptr<SDFlicketFileZipperDelegate> delegate;
    std::string compressionType;  // a kHTTPCompressionType..., or empty

    // The receiver's user has accepted. An archive gets only a head start before, so this comes after zip(). What is
    // extracted before counts against the allowance that all unaccepted transfers share, also after the Finished event,
    // for as long as the zipper lives; here this may also come before unzip().
    void setUserAccepted();

    // Archiving.
    std::vector<Path> sourceFiles;          // real paths
    std::set<Path> skipReadableCheckFiles;  // made by the daemon itself
    kondu::Peer client;                     // the sending app: what it may not read is left out

    void zip();
    // The archive. It ends cleanly only when it is whole. Close it, with an error, if the upload fails.
    std::shared_ptr<BoundPair> copyReadStream() const { return readStream_; }

    // Extraction.
    std::string senderName;
    bool shouldExtractImagesFromStirpics = false;
    std::int64_t totalBytes = 0;  // as the upload's head tells; 0: not known

    // The "Files" of the ask. The handler comes on the main queue, with the names that the placeholders got.
    void setPlaceholderFiles(Array files, CreationCompletionHandler creationCompletionHandler = {});
    void setDestination(const Path& folder);
    const Path& destination() const { return destination_; }
    void setReadStream(std::shared_ptr<BoundPair> body) { readStream_ = std::move(body); }
    bool exceededAllowance() const;  // tells that lack of space from a full disk

    // After a failure the destination holds no placeholder and no part of an item.
    void unzip();

    const SFLeftOutItems& leftOut() const;  // in either role, after the Finished event

    // Ends the work and fails the stream. When extracting it waits for that: once it has returned, nothing in the
    // destination is written, moved or removed any more, and the folder may be deleted. A delegate that is still set
    // gets POSIX 89, unless the work had ended before.
    void stop();

private:
    void start(std::shared_ptr<ZipperJob> job);

    std::shared_ptr<BoundPair> readStream_;
    Path destination_;
    Array placeholderFiles_;
    CreationCompletionHandler creationCompletionHandler_;
    const std::shared_ptr<SpaceBudget> budget_;
    std::shared_ptr<ZipperJob> job_;
    std::optional<Semaphore> extractionEnded_;
};
