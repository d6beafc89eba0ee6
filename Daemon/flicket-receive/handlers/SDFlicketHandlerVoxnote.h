#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"
#include "platform/queues/Timer.h"

// Adds what the recording app has sent to the saved recordings, one after the other, and shows the first.
class SDFlicketHandlerVoxnote : public ImportHandler {
public:
    explicit SDFlicketHandlerVoxnote(TransferRef transfer) : ImportHandler(std::move(transfer), systemApps::voxnote) {}

    std::string_view className() const override { return "SDFlicketHandlerVoxnote"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return ImportHandler::transferTypes() | kSFFlicketTransferTypeRecordings;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("VOICE_MEMO"); }
    void triggerImport() override;
    bool canHandleTransferRegardlessOfBundleID() const;

private:
    void importRecording(const std::string& url, Date date, const Succeeded& done);
    void finishImport(bool allImported);

    std::optional<std::string> link_;
    std::optional<Timer> limit_;  // while the import is waited for
};

// The same for what the phone app has sent.
class SDFlicketHandlerVoiceMails : public SDFlicketHandlerVoxnote {
public:
    using SDFlicketHandlerVoxnote::SDFlicketHandlerVoxnote;

    std::string_view className() const override { return "SDFlicketHandlerVoiceMails"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandlerVoxnote::transferTypes() | kSFFlicketTransferTypeVoiceMails;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("VOICEMAIL"); }
};
