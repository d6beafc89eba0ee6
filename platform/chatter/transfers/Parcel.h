#pragma once

#include "platform/chatter/store/IMDAttachmentStore.h"

inline constexpr std::size_t attachmentsPerMessageMax = 32;

// Where an encrypted file lies in the neighbourhood's storage, and what opens it.
struct StoredFile {
    std::string url, owner;
    Bytes signature, key;
    std::uint64_t size = 0;  // with its tag

    static void fields(auto& file, auto field) {
        field("url", file.url);
        field("owner", file.owner);
        field("signature", file.signature);
        field("key", file.key);
        field("size", file.size);
    }
};

// An attachment as a letter carries it.
struct Parcel {
    std::string guid;  // the sender's, as the pieces of the message's body name it
    std::string name, typeIdentifier, mimeType;
    bool isSticker = false, hideAttachment = false;
    Dictionary stickerUserInfo;
    std::optional<StoredFile> stored;
    Bytes data;  // the file itself, in an MMS

    static Parcel describing(const IMFileTransfer& transfer);  // without the file

    bool isProper() const;  // within the bounds of what a stranger may send
    // What the receiver keeps of it: a file in that folder, whatever the name says.
    IMFileTransfer transferIn(const Path& folder) const;

    static void fields(auto& parcel, auto field) {
        field("GUID", parcel.guid);
        field("name", parcel.name);
        field("typeIdentifier", parcel.typeIdentifier);
        field("mimeType", parcel.mimeType);
        field("isSticker", parcel.isSticker);
        field("hideAttachment", parcel.hideAttachment);
        field("stickerUserInfo", parcel.stickerUserInfo);
        field("stored", parcel.stored);
        field("data", parcel.data);
    }
};
using Parcels = std::vector<Parcel>;

bool areProper(const Parcels& parcels);
std::string mimeTypeFor(std::string_view typeIdentifier);
