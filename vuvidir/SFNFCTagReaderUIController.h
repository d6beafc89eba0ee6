#pragma once

#include "platform/kondu/Listener.h"
#include "platform/nfc/TagReaderProtocols.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFClient.h"

// The sheet that an app shows while it reads NFC tags. It is asked of conveyd, which needs kSFEntitlementClient, and
// closes when this object goes. Lives on its queue.
class SFNFCTagReaderUIController {
public:
    struct Options {
        std::optional<std::string> purpose;
        std::int32_t mode = 0;
    };

    // `ended` comes once, later. It has an error when the sheet was refused, has not come up in 30 s, or was lost.
    SFNFCTagReaderUIController(std::shared_ptr<Queue> queue, const Options& options, std::function<void(Error)> ended);
    ~SFNFCTagReaderUIController();

    // What is told before the sheet is up reaches it then.
    void tagScanned();
    void setPurpose(std::string purpose);

    Task activatedHandler;

private:
    struct Exported;

    void accept(std::shared_ptr<kondu::Connection> connection);
    void activated();
    void end(Error error);

    std::function<void(Error)> ended_;
    SFClient client_;
    const std::shared_ptr<kondu::Listener> listener_;
    std::shared_ptr<kondu::Connection> connection_;
    std::shared_ptr<SFNFCTagReaderUIInterface> sheet_;  // while it is up
    std::int64_t tagCount_ = 0;
    std::optional<std::string> newPurpose_;
    Timer activationTimer_;
    Lifetime lifetime_;
};
