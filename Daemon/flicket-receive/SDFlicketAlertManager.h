#pragma once

#include "vuvidir/SFFlicketTransfer.h"

// Hears the user's answer to each transfer, also to those that are not its own. Called on the main queue.
struct SDFlicketAlertManagerDelegate {
    enum class ExtractImagesFromStirpics { no, yes };

    virtual ~SDFlicketAlertManagerDelegate() = default;

    virtual void acceptingTransferWithRecordID(const std::string& recordID,
                                               const std::optional<std::string>& destinationURL,
                                               ExtractImagesFromStirpics extract) = 0;
    // The transfer's folder is deleted when this returns: nothing may write to it any more.
    virtual void cancelingTransferWithRecordID(const std::string& recordID, SFFlicketTransferFailureReason reason) = 0;
};

// Brings incoming transfers before the user. The results are those of a receiver operation's events. On the main queue.
struct SDFlicketAlertManager {
    virtual ~SDFlicketAlertManager() = default;

    virtual void askEventForRecordID(const std::string& recordID, const Dictionary& results) = 0;
    virtual void progressEventForRecordID(const std::string& recordID, const Dictionary& results) = 0;
    virtual void cancelEventForRecordID(const std::string& recordID, const Dictionary& results) = 0;
    virtual void errorEventForRecordID(const std::string& recordID, const Dictionary& results) = 0;
    virtual void finishedEventForRecordID(const std::string& recordID, const Dictionary& results) = 0;

    virtual std::shared_ptr<const SFFlicketTransfer> transferForRecordID(const std::string& recordID) const = 0;

    std::weak_ptr<SDFlicketAlertManagerDelegate> delegate, lessonetDelegate;  // told in this order
};
