#pragma once

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFLeftOutItems.h"
#include "vuvidir/SFNode.h"

// What is known of a transfer while it comes in. What nobody has told is absent.
struct IncomingTransfer {
    // The sender's words.
    std::optional<std::string> senderID, senderComputerName, senderModelName, bundleID, itemsDescription, contentType;
    std::optional<Bytes> senderRecordData, fileIcon, smallFileIcon;
    std::optional<Array> files, items;  // the items are links, and in the end also the URLs of the files
    std::optional<std::int64_t> announcedBytes, totalBytes;

    // Who he is.
    SFNodeRef person;
    std::optional<std::string> senderEmail, senderAddress;  // the former is proven
    std::optional<Bytes> senderIcon;
    std::optional<bool> senderIsMe, autoAccept;

    // How it goes.
    std::optional<Bytes> userReplyData;
    Dictionary progress;  // as the archive reader reports it
    std::optional<SFLeftOutItems> leftOut;
    Error error;

    std::size_t fileCount() const { return files ? files->size() : 0; }
    std::size_t itemCount() const { return items ? items->size() : 0; }
    bool hasSenderInformation() const { return senderID && senderComputerName; }
    bool comesFromKnownSender() const { return senderEmail || senderIsMe == true; }

    Dictionary properties() const;  // the table that each event carries

    // Those that are in the table under a key of their own.
    static void fields(auto& transfer, auto field) {
        field(kSFOperationSenderIDKey, transfer.senderID);
        field(kSFOperationSenderComputerNameKey, transfer.senderComputerName);
        field(kSFOperationSenderModelNameKey, transfer.senderModelName);
        field(kSFOperationBundleIDKey, transfer.bundleID);
        field(kSFOperationItemsDescriptionKey, transfer.itemsDescription);
        field(kHTTPHeaderContentType, transfer.contentType);
        field(kSFOperationSenderRecordDataKey, transfer.senderRecordData);
        field(kSFOperationFileIconKey, transfer.fileIcon);
        field(kSFOperationSmallFileIconKey, transfer.smallFileIcon);
        field(kSFOperationFilesKey, transfer.files);
        field(kSFOperationItemsKey, transfer.items);
        field(kSFOperationAnnouncedBytesKey, transfer.announcedBytes);
        field(kSFOperationTotalBytesKey, transfer.totalBytes);
        field(kSFOperationSenderEmailKey, transfer.senderEmail);
        field(kSFOperationSenderAddressKey, transfer.senderAddress);
        field(kSFOperationSenderIconKey, transfer.senderIcon);
        field(kSFOperationSenderIsMeKey, transfer.senderIsMe);
        field(kSFOperationAutoAcceptKey, transfer.autoAccept);
        field(kSFOperationReceiverUserReplyDataKey, transfer.userReplyData);
        field(kSFOperationLeftOutKey, transfer.leftOut);
        field(kSFOperationErrorKey, transfer.error);
    }
};
