/*
 * Lists the services in one constant table, which ties a ServiceID to the function that makes its
 * service and to those it serves. A row names either make<T>, for a constructor that needs only
 * the neighbourhood, or the service's own open(). Nothing is made here: the table holds function
 * pointers, and allServices() hands it out.
 */
#include "etherd/Services.h"

#include "etherd/AffinorService.h"
#include "etherd/AirService.h"
#include "etherd/AttachmentService.h"
#include "etherd/DirectoryService.h"
#include "etherd/KeychainService.h"
#include "etherd/LinkService.h"
#include "etherd/MessageService.h"
#include "etherd/PairingService.h"
#include "etherd/PushService.h"
#include "etherd/RangingService.h"
#include "etherd/StorageService.h"
#include "etherd/TapService.h"
#include "etherd/WiFiService.h"
#include "etherd/albums/AlbumService.h"

namespace etherd {

namespace {

// A service whose start can fail, since it opens a file, has a `static Result<std::unique_ptr<Service>> open(...)`.
template <class T>
Result<std::unique_ptr<Service>> make(Neighbourhood& neighbourhood) {
    return std::make_unique<T>(neighbourhood);
}

// A row without a third member gets Serves::devices from ServiceRow, so a service is closed to
// onlookers unless its row says otherwise.
constexpr ServiceRow serviceRows[] = {
    {ServiceID::directory, make<DirectoryService>, ServiceRow::Serves::onlookersToo},
    {ServiceID::tap, make<TapService>, ServiceRow::Serves::onlookersToo},
    {ServiceID::air, make<AirService>},
    {ServiceID::keychain, KeychainService::open},
    {ServiceID::attachment, make<AttachmentService>},
    {ServiceID::albums, AlbumService::open},
    {ServiceID::storage, StorageService::open},
    {ServiceID::link, make<LinkService>},
    {ServiceID::ranging, make<RangingService>},
    {ServiceID::affinor, make<AffinorService>},
    {ServiceID::pairing, make<PairingService>},
    {ServiceID::messages, MessageService::open, ServiceRow::Serves::onlookersToo},
    {ServiceID::push, PushService::open},
    {ServiceID::wifi, make<WiFiService>},
};

}  // namespace

std::span<const ServiceRow> allServices() { return serviceRows; }

}  // namespace etherd
