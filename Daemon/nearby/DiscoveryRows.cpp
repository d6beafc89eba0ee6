#include "Daemon/nearby/DiscoveryRows.h"

#include "Daemon/core/SDKonduConnection.h"
#include "Daemon/nearby/CoordinatedAlert.h"
#include "Daemon/nearby/DeviceSearch.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "vuvidir/ClientRequests.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"

namespace {

// Empty when no running scan has sighted it, or it has told no name.
std::string sightedName(Sightings& sightings, const Uuid& identifier) {
    for (const SFBLEDevice& sighting : sightings.scans.sightingsOf(identifier))
        if (std::string name = sightings.knownDevices.describe(sighting).name; !name.empty()) return name;
    return {};
}

Error notFoundIfEmpty(const std::string& text) { return text.empty() ? SFStatusError(kSFStatusNotFound) : Error(); }

// Serves one call of one client.
class SightingRequests final : public SFDiscoveryRequests, public SFContactRequests {
public:
    explicit SightingRequests(SDKonduConnection& client) : client_(client) {}

    void scanActivate(SFScanSettings settings, std::shared_ptr<SFSightingListener> listener,
                      kondu::Reply<Error> completion) override {
        if (!listener) return completion(SFStatusError(kSFStatusParameter));
        client_.keep(std::make_shared<DeviceSearch>(sightings_, std::move(settings), std::move(listener)));
        completion({});
    }

    void scanUpdate(SFScanSettings settings) override {
        if (const auto search = client_.find<DeviceSearch>()) search->update(std::move(settings));
    }

    void coordinatedAlert(std::uint32_t alertType, kondu::Reply<bool, Error> bestIsMe) override {
        client_.keep(std::make_shared<CoordinatedAlert>(sightings_, alertType, [=](bool is) { bestIsMe(is, {}); }));
    }

    void displayStringForContactIdentifier(std::string contactIdentifier, Uuid deviceIdentifier,
                                           kondu::Reply<std::string, bool, Error> completion) override {
        const std::string deviceName = sightedName(sightings_, deviceIdentifier);
        sightings_.contacts.nameForIdentifier(std::move(contactIdentifier), [=](std::string name) {
            if (!name.empty()) return completion(std::move(name), false, {});
            completion(deviceName, !deviceName.empty(), notFoundIfEmpty(deviceName));
        });
    }

    void contactIdentifierForEmailHash(std::string emailHash, std::string phoneHash,
                                       kondu::Reply<std::string, Error> completion) override {
        sightings_.contacts.identifierForEmailHash(
            std::move(emailHash), std::move(phoneHash),
            [=](const std::string& identifier) { completion(identifier, notFoundIfEmpty(identifier)); });
    }

private:
    SDKonduConnection& client_;
    Sightings& sightings_ = SDNearbyAgent::sharedNearbyAgent()->sightings();
};

template <class Requests>
void serveSightingRequest(SDKonduConnection& client, kondu::Call call) {
    kondu::targetOf<Requests>(std::make_shared<SightingRequests>(client))->receive(std::move(call));
}

}  // namespace

void addDiscoveryRows(CoreRegistry& registry) {
    const auto discovery = serveSightingRequest<SFDiscoveryRequests>,
               contacts = serveSightingRequest<SFContactRequests>;
    auto& rows = registry.requests;
    rows.push_back({"scanActivate", "ScanActivate", kSFEntitlementClient, discovery});
    rows.push_back({"scanUpdate", "ScanUpdate", kSFEntitlementClient, discovery});
    rows.push_back({"coordinatedAlert", "CoordinatedAlert", kSFEntitlementClient, discovery});
    rows.push_back({"displayStringForContactIdentifier", "DisplayString", kSFEntitlementClient, contacts});
    rows.push_back({"contactIdentifierForEmailHash", "ContactIdentifier", kSFEntitlementClient, contacts});
}
