#pragma once

#include <map>
#include <set>

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Storage.h"
#include "platform/glimvar/AlbumMessages.h"

namespace etherd::albums {

using glimvar::Item;
using Kind = Item::Kind;

// Whom a change concerns: an account, or whoever has an address.
using Party = std::string;
inline Party partyOfAddress(const std::string& address) { return "to " + address; }

// Who asks, by the directory's word.
struct Asker {
    explicit Asker(const ether::DeviceInfo& device);

    std::string stream() const { return "stream of " + account; }  // in the place of an album's GUID

    ether::DeviceInfo device;
    Party account;
    std::set<Party> parties;  // the account and its addresses
};

// An object as the service has it. A deleted one stays, so that a repeated request does not bring it back.
struct Record {
    Item object;
    std::string container;  // its album, or its author's stream
    Party author;
    Party holder;  // of an access entry: the invited address, and then the account that has accepted
    Bytes tokenDigest;
    bool isDeleted = false;
};

// The album service's file: the records, and for each party the list of those that have changed, the latest last.
class Records {
public:
    static Result<Records> open(const ether::Storage& storage, std::string newEpoch);

    // All devices begin again in a new epoch if this one has read more changes than there are: then an older copy of
    // the file was put back. Once in etherd's life is enough, and bounds what a device that lies can cause.
    Result<void> renewIfBehind(const glimvar::Position& read, const std::string& newEpoch);
    // Another one once his addresses have changed: he has read past the invitations to new ones.
    std::string epochFor(const Asker& asker) const;

    Result<void> transaction(const std::function<Result<void>()>& body) {
        return database_.transaction(sql::Database::Access::write, body);
    }

    Result<std::optional<Record>> find(const std::string& GUID);
    Result<std::optional<Record>> findByToken(const Bytes& digest);
    Result<std::vector<Record>> living(const std::string& container, Kind kind);
    Result<std::size_t> count(const std::string& container, Kind kind);
    Result<std::size_t> countCommentsOn(const std::string& collectionGUID);
    Result<std::size_t> countOpenInvitations(const Party& author, const Party& invited);
    Result<std::size_t> countAddedOnTheDayBefore(const std::string& container, Date now);  // deleted ones too
    Result<void> put(const Record& record);
    Result<void> deleteCommentsIn(const std::string& albumOrCollectionGUID);
    Result<void> recordSpam(const Party& reporter, const std::string& albumGUID);
    Result<bool> recordDeed(const Party& author, const std::string& GUID);  // false: it was there already

    Result<void> announce(const Party& party, glimvar::Realm realm, const std::string& GUID);
    Result<void> announceWholeAlbum(const Party& party, const std::string& albumGUID);
    // The first so many after that number, by their numbers.
    Result<std::map<std::int64_t, std::string>> changesSince(const Asker& asker, glimvar::Realm realm,
                                                             std::int64_t change, std::size_t countMax);

private:
    Records(sql::Database database, std::string epoch) : database_(std::move(database)), epoch_(std::move(epoch)) {}

    Result<std::vector<Record>> where(const std::string& condition, const Array& arguments);
    Result<std::size_t> countWhere(const std::string& condition, const Array& arguments);

    sql::Database database_;
    std::string epoch_;
    bool wasRenewed_ = false;
};

}  // namespace etherd::albums
