#pragma once

#include "platform/glimvar/MSEngine.h"
#include "platform/glimvar/Names.h"
#include "platform/qdn/QDNService.h"

namespace glimvar {

// An album as it is announced to a guest: the message's "albumData" is an archive of one.
struct MSGAAlbum {
    static constexpr std::string_view className = "MSGAAlbum";

    std::string GUID, name, ownerAddress;

    static void fields(auto& album, auto field) {
        field("GUID", album.GUID);
        field("name", album.name);
        field("ownerAddress", album.ownerAddress);
    }
    Dictionary encode() const { return recordFields::encode(*this); }
    static std::optional<MSGAAlbum> decode(const Dictionary& fields) { return recordFields::decode<MSGAAlbum>(fields); }
};

class MSAlbumConveyDaemonDelegate {
public:
    virtual void MSAlbumConveyDaemonDidIdle(MSEngine& daemon) = 0;
    virtual void MSAlbumConveyDaemonDidUnidle(MSEngine& daemon) = 0;
    virtual void MSAlbumConveyDaemonDidUnidleMomentarily(MSEngine& daemon) = 0;  // a client has pinged

protected:
    ~MSAlbumConveyDaemonDelegate() = default;
};

// The engine of shared albums. A wish that is not taken, for its form or its person, is logged; whether the service has
// done one shows in its object's state.
class MSAlbumConveyDaemon : public MSEngine {
public:
    using Text = const std::string&;
    using Texts = const std::vector<std::string>&;
    using Finished = std::function<void(const Error&)>;

    MSAlbumConveyDaemonDelegate* delegate = nullptr;

    void refreshResetSync(bool resets, Text personID);  // one poll brings all that has changed

    void addAlbum(Item album, Text personID);
    void modifyAlbumMetadata(const Item& album, Text personID);
    void setPublicAccessEnabled(bool enabled, Text albumGUID, Text personID, Finished completion);
    void setMultipleContributorsEnabled(bool enabled, Text albumGUID, Text personID, Finished completion);
    void addAccessControlEntries(std::vector<Item> entries, Text albumGUID, Text personID);
    void addAssetCollections(std::vector<Item> collections, Text albumGUID, Text personID);
    void addComments(std::vector<Item> comments, Text assetCollectionGUID, Text personID);
    void deleteObjects(Item::Kind kind, Texts GUIDs, Text personID);  // those that the model has, of that kind

    // The GUID is the album's or the invitation's.
    void acceptInvitation(Text GUID, Text personID) { wish(Deed::Verb::accept, GUID, personID); }
    void leaveOrReject(Text GUID, Text personID) { wish(Deed::Verb::leave, GUID, personID); }
    void markAsSpam(Text GUID, Text personID) { wish(Deed::Verb::markAsSpam, GUID, personID); }
    void markAsSpamInvitationWithToken(Text token, Text personID);
    // Needs the network now, since a token is stored nowhere. The information has the album's kMSGAAlbumGUIDKey.
    void acceptInvitationWithToken(Text token, Text personID,
                                   std::function<void(std::optional<Dictionary>, const Error&)> completion);

    void retrieveAssetsInAssetCollectionsWithGUIDs(Texts GUIDs, int assetTypeFlags, Text personID);

    void forgetEverythingAboutPersonID(Text personID) {
        if (!personID.empty()) forget(personID);
    }
    void forgetEverything();

protected:
    explicit MSAlbumConveyDaemon(MSEngineHost& host) : MSEngine(Realm::albums, host) {}
    ~MSAlbumConveyDaemon() = default;

    // Announcements, which concern the person who is signed in.
    bool mayAnnounceAsNew(const MSGAAlbum& album, Text sender) const;
    bool mayAnnounceAsDeleted(const MSGAAlbum& album, Text sender) const;
    void addPendingAlbum(const MSGAAlbum& album);
    void deleteAlbumWithGUID(Text GUID);
    Task announcementOf(const Model& model, const Deed& deed);  // to the guests whom it concerns

    QDNService messaging_{announcementTopic};

private:
    void wish(Deed::Verb verb, Text GUID, Text personID) { (void)enqueue(personID, {{verb, {.GUID = GUID}}}); }
    void addAll(std::vector<Item> objects, Item::Kind kind, Text albumGUID, Text personID);
};

}  // namespace glimvar
