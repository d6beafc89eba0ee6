#pragma once

#include <list>

#include "platform/chatterbase/FerrywrightMessages.h"
#include "platform/chunkvault/Transfer.h"
#include "platform/sandbox/SandboxFolders.h"

// The transfer engine: files to and from the storage. Progress comes at most ten times a second. A completion comes
// exactly once, also after a cancel or a lost neighbourhood, and never inside a call. Lives on its queue.
class FerrywrightController {
public:
    using Progressed = std::function<void(const ferrywright::Progress&)>;
    using Completion = std::function<void(Result<chunkvault::Receipt>)>;

    explicit FerrywrightController(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void sendFilePath(OpenFile file, std::string transferID, Progressed progressed, Completion completion);
    void cancelSendTransferID(const std::string& transferID);
    // The file is put in place once it has the receipt's size and signature.
    void receiveFileTransfer(chunkvault::Receipt receipt, NewFile file, Progressed progressed, Completion completion);

private:
    struct Running {
        std::optional<std::string> sendID;
        std::optional<NewFile> download;
        std::unique_ptr<chunkvault::Transfer> transfer;
    };

    chunkvault::Transfer::Handlers handlersFor(std::list<Running>::iterator running, Progressed progressed,
                                               Completion completion);

    const std::shared_ptr<Queue> queue_;
    std::list<Running> running_;
};
