#pragma once

#include "platform/chunkvault/Receipt.h"

namespace glimvar {

inline constexpr std::size_t nameSizeMax = 1024, commentSizeMax = 16 << 10, assetsInCollectionMax = 8;

// One file of a photo.
struct MSAsset {
    enum Type { picture = 1, video = 2 };  // also flags

    std::string assetCollectionGUID;
    int type = picture;
    std::string fileName;
    std::string path;  // on this device: in the photo library when it is added; empty until it is downloaded
    chunkvault::Receipt receipt;

    bool operator==(const MSAsset&) const = default;
    static void fields(auto& asset, auto field) {
        field("assetCollectionGUID", asset.assetCollectionGUID);
        field("type", asset.type);
        field("fileName", asset.fileName);
        field("path", asset.path);
        field("receipt", asset.receipt);
    }
};

// An album, or something in an album or a stream: the same record in the service, in a device's model and in a
// client's requests. An invitation is an access entry that is the user's own and not accepted yet.
struct Item {
    enum class Kind : std::uint8_t { none, album, access, collection, comment };
    enum class Relationship : std::uint8_t { own, pending, subscribed };
    enum class State : std::uint8_t { published, waiting, failed };

    // What its maker says.
    Kind kind = Kind::none;
    std::string GUID;
    std::string albumGUID;            // empty in a stream; an album has its own
    std::string assetCollectionGUID;  // of a comment
    std::string name;                 // of an album
    std::string address;              // of an access entry: who is invited
    std::string token;                // of an access entry, in the request that adds it, and nowhere else
    std::string text;                 // of a comment
    std::vector<MSAsset> assets;      // of a collection

    // What the service says.
    std::string author, device;  // an address, of an album its owner's; and the device's identifier
    Date date;
    bool isMine = false;  // made by the user; of an access entry, meant for him
    bool isAccepted = false;
    bool publicAccessEnabled = false, multipleContributorsEnabled = false;
    Relationship relationshipState = Relationship::own;

    // What the device knows.
    State state = State::published;  // of the last change that was made to it here
    Error error;                     // of a failed one
    bool isPublished = false;        // the service has it, in whatever form
    bool isUnviewed = false;

    Result<void> checkBounds() const;  // of what its maker says

    // Most are empty most of the time, and are then not written.
    static void fields(auto& object, auto anyField) {
        const auto field = [&]<class T>(std::string_view name, T& member) {
            if (!std::is_const_v<T> || member != T()) anyField(name, member);
        };
        field("kind", object.kind);
        field("GUID", object.GUID);
        field("albumGUID", object.albumGUID);
        field("assetCollectionGUID", object.assetCollectionGUID);
        field("name", object.name);
        field("address", object.address);
        field("token", object.token);
        field("text", object.text);
        field("assets", object.assets);
        field("author", object.author);
        field("device", object.device);
        field("date", object.date);
        field("isMine", object.isMine);
        field("isAccepted", object.isAccepted);
        field("publicAccessEnabled", object.publicAccessEnabled);
        field("multipleContributorsEnabled", object.multipleContributorsEnabled);
        field("relationshipState", object.relationshipState);
        field("state", object.state);
        anyField("error", object.error);
        field("isPublished", object.isPublished);
        field("isUnviewed", object.isUnviewed);
    }
};

bool isProperGUID(std::string_view text);  // up to 64 letters, digits and hyphens

// A record as it lies in a column, and back.
Bytes packFields(const Dictionary& fields);
Dictionary unpackFields(ByteView stored);
Bytes pack(const auto& record) { return packFields(recordFields::encode(record)); }
template <class Record>
Record unpack(ByteView stored) {
    return recordFields::decode<Record>(unpackFields(stored));
}

}  // namespace glimvar
