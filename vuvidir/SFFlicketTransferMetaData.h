#pragma once

#include "platform/values/Value.h"

// The items of a transfer that have one type: a type identifier for files, an app or a scheme for links.
struct SFFlicketTransferItem {
    std::string type;
    bool isFile = false;
    std::size_t count = 1;

    void incrementCount() { ++count; }
    bool operator==(const SFFlicketTransferItem&) const = default;

    static void fields(auto& item, auto field) {
        field("type", item.type);
        field("isFile", item.isFile);
        field("count", item.count);
    }
};

// Who sends what. Its texts are the sender's own, and so a stranger's.
struct SFFlicketTransferMetaData {
    std::vector<SFFlicketTransferItem> items;
    std::vector<Dictionary> rawFiles;  // as announced: kSFOperationFileNameKey, kSFOperationFileTypeKey and others
    // Stays a text: unfolded, it could be too deep or too large for the record to reach an observer.
    std::string rawItemsDescription;
    std::int64_t announcedBytes = 0;  // 0: not told

    std::string senderCompositeName, senderComputerName, senderBundleID;
    std::string senderAddress;  // empty for a transfer that has not come over the network
    bool senderIsMe = false, isVerifiableIdentity = false;
    bool canAutoAccept = false, didAutoAccept = false;
    std::int64_t transferTypes = 0;  // SFFlicketTransferType bits

    void updateWithInformation(const Dictionary& results);  // what they do not mention stays

    std::string itemsDescription() const;
    std::optional<Dictionary> itemsDescriptionAdvanced() const;  // where the sender's description is a JSON object

    static void fields(auto& metaData, auto field) {
        field("items", metaData.items);
        field("rawFiles", metaData.rawFiles);
        field("rawItemsDescription", metaData.rawItemsDescription);
        field("announcedBytes", metaData.announcedBytes);
        field("senderCompositeName", metaData.senderCompositeName);
        field("senderComputerName", metaData.senderComputerName);
        field("senderBundleID", metaData.senderBundleID);
        field("senderAddress", metaData.senderAddress);
        field("senderIsMe", metaData.senderIsMe);
        field("isVerifiableIdentity", metaData.isVerifiableIdentity);
        field("canAutoAccept", metaData.canAutoAccept);
        field("didAutoAccept", metaData.didAutoAccept);
        field("transferTypes", metaData.transferTypes);
    }
};

// What kind of content a transfer has, as its handler sees it.
enum SFFlicketTransferType : std::int64_t {
    kSFFlicketTransferTypeFiles = 0x20,
    kSFFlicketTransferTypePDFs = 0x4000,
    kSFFlicketTransferTypeCredentialLinks = 0x40000,
    kSFFlicketTransferTypeGenericFiles = 0x1000000,
    kSFFlicketTransferTypeLinks = 0x2000000,
    kSFFlicketTransferTypeGenericLinks = 0x4000000,
    kSFFlicketTransferTypeWebLinks = std::int64_t{1} << 39,
};
