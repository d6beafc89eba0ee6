#pragma once

#include "platform/values/Value.h"

// Members of a description that is a JSON object.
inline constexpr std::string_view SFFlicketActivitySubjectMain = "SFFlicketActivitySubjectMain";
inline constexpr std::string_view SFFlicketActivitySubjectChartletLinkType = "SFFlicketActivitySubjectChartletLinkType";
inline constexpr std::string_view SFFlicketActivitySubjectTrovelStoreLinkType =
    "SFFlicketActivitySubjectTrovelStoreLinkType";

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
    kSFFlicketTransferTypeCalendarEvents = 0x40,
    kSFFlicketTransferTypeContacts = 0x80,
    kSFFlicketTransferTypeNotes = 0x100,
    kSFFlicketTransferTypePhotos = 0x200,
    kSFFlicketTransferTypeProfiles = 0x400,
    kSFFlicketTransferTypeVoiceMails = 0x800,
    kSFFlicketTransferTypeRecordings = 0x1000,
    kSFFlicketTransferTypePasses = 0x2000,
    kSFFlicketTransferTypePDFs = 0x4000,
    kSFFlicketTransferTypeAppPacks = 0x8000,
    kSFFlicketTransferTypeCodeyardItems = 0x10000,
    kSFFlicketTransferTypeFolianItems = 0x24000,  // includes the bit of PDFs
    kSFFlicketTransferTypeCredentialLinks = 0x40000,
    kSFFlicketTransferTypeGenericFiles = 0x1000000,
    kSFFlicketTransferTypeLinks = 0x2000000,
    kSFFlicketTransferTypeGenericLinks = 0x4000000,
    kSFFlicketTransferTypeLocaterrFriendsLinks = 0x8000000,
    kSFFlicketTransferTypeWorkletLinks = 0x10000000,
    kSFFlicketTransferTypeSlidewellLiveLinks = 0x20000000,
    kSFFlicketTransferTypeSharedDocumentsLinks = 0x40000000,
    kSFFlicketTransferTypeChartletLinks = 0x80000000,
    kSFFlicketTransferTypeAppvaneLinks = std::int64_t{1} << 32,
    kSFFlicketTransferTypePhoneLinks = std::int64_t{1} << 33,
    kSFFlicketTransferTypeFolianLinks = std::int64_t{1} << 34,
    kSFFlicketTransferTypeLectoriaLinks = std::int64_t{1} << 35,
    kSFFlicketTransferTypeTrovelStoreLinks = std::int64_t{1} << 36,
    kSFFlicketTransferTypeLifeletLinks = std::int64_t{1} << 37,
    kSFFlicketTransferTypeCasterlyLinks = std::int64_t{1} << 38,
    kSFFlicketTransferTypeWebLinks = std::int64_t{1} << 39,
    kSFFlicketTransferTypeGazettraLinks = std::int64_t{1} << 40,
};
