#pragma once

#include "platform/chunkvault/Receipt.h"
#include "platform/crypto/Sha256.h"
#include "platform/ether/Client.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

namespace chunkvault {

// Whether the error says no more than that the device is not online, or has lost the neighbourhood.
bool isLackOfNetwork(const Error& error);

// One file on its way to or from the neighbourhood's storage, in pieces; a program moves four at a time, and others
// wait. Lives on its queue. Handlers never run inside a call. The completion comes exactly once, also after cancel(),
// and may destroy the transfer; destroying it earlier gives it up in silence. Errors are POSIX: networkDown,
// noSuchFile, badMessage (not the bytes that the receipt names), notPermitted, cancelled, and those of the disks.
class Transfer {
public:
    enum class Keep { thirtyDaysAfterFirstFetch, untilRemoved };
    struct Handlers {
        std::function<void(Result<Receipt>)> completion;
        std::function<void(std::uint64_t done, std::uint64_t total)> progress;  // after each piece
    };

    static std::unique_ptr<Transfer> upload(std::shared_ptr<Queue> queue, Descriptor file, Keep keep,
                                            Handlers handlers);
    // Into an empty file, which is synced and right when the completion says so, and else holds anything.
    static std::unique_ptr<Transfer> download(std::shared_ptr<Queue> queue, Receipt receipt, Descriptor file,
                                              Handlers handlers);
    static std::unique_ptr<Transfer> remove(std::shared_ptr<Queue> queue, Receipt receipt, Handlers handlers);  // own

    void cancel() { finish(posixError(posix::cancelled)); }

private:
    Transfer(std::shared_ptr<Queue> queue, Receipt receipt, Descriptor file, Handlers handlers);

    void open(std::function<Result<void>()> begin, std::function<Result<void>(const ether::Frame&)> received);
    Result<void> sendPieces();
    Result<void> receivedInUpload(const ether::Frame& frame);
    Result<void> receivedInDownload(const ether::Frame& frame);
    void reportProgress(std::uint64_t done);
    void finish(Result<Receipt> outcome);

    const std::shared_ptr<Queue> queue_;
    Receipt receipt_;
    const Descriptor file_;
    Handlers handlers_;
    Sha256 digest_;
    std::uint64_t moved_ = 0;
    int unanswered_ = 0;
    Subscription turn_;
    std::optional<ether::Client> storage_;
    Lifetime lifetime_;
};

}  // namespace chunkvault
