#pragma once

#include "etherd/albums/Records.h"

namespace etherd::albums {

// One request of one asker: what he may see, and what he may do. An error of posix::domain is a refusal; any other is
// the disk's. Used inside one transaction.
class Visit {
public:
    static constexpr std::size_t photosMax = 5000, membersMax = 100, commentsOnPhotoMax = 1000,
                                 commentsInAlbumMax = 20'000, openInvitationsMax = 100;

    using KeepFile = std::function<Result<void>(const chunkvault::Receipt&)>;

    Visit(Records& records, Asker asker, glimvar::Realm realm, Date now)
        : records_(records), asker_(std::move(asker)), realm_(realm), now_(now) {}

    Result<void> show(const std::string& GUID, ether::albums::Answer& answer);  // as an object, or as gone
    Result<void> perform(const glimvar::Deed& deed, std::size_t quota, const KeepFile& keep);

    // What perform() has done.
    std::set<std::string> touched;  // to be shown in the answer
    std::set<Party> concerned;
    std::vector<std::string> freedFiles;

private:
    // An album, and the asker's place in it.
    struct Standing {
        std::optional<Record> album;
        std::vector<Record> entries;
        std::optional<Item::Relationship> relationship;  // nothing: he is a stranger

        bool isOwner() const { return relationship == Item::Relationship::own; }
        bool isMember() const { return isOwner() || relationship == Item::Relationship::subscribed; }
    };

    Result<Standing*> standingIn(const std::string& container);
    bool holds(const Record& entry) const { return asker_.parties.contains(entry.holder); }

    Result<void> add(const glimvar::Deed& deed, std::size_t quota, const KeepFile& keep);
    Result<void> placeInAlbum(Record& record, const glimvar::Deed& deed);
    Result<void> remove(const std::string& GUID);
    Result<void> modify(const glimvar::Deed& deed);
    Result<std::vector<Record>> entriesMeantBy(const glimvar::Deed& deed, const Bytes& tokenDigest);
    Result<void> accept(const glimvar::Deed& deed);
    Result<void> leave(const glimvar::Deed& deed);

    Result<void> store(const Record& record);  // and tells all who may see it
    Result<void> erase(Record record);         // with all that lies in it
    Result<void> bury(Record record);
    Result<void> tell(const Party& party, const std::string& GUID);

    Records& records_;
    const Asker asker_;
    const glimvar::Realm realm_;
    const Date now_;
    std::map<std::string, Standing> standings_;
};

}  // namespace etherd::albums
