#include "etherd/albums/AlbumService.h"

#include <algorithm>

#include "etherd/EtherdLog.h"
#include "etherd/PushService.h"
#include "etherd/StorageService.h"

namespace etherd {

namespace {

bool isFinal(const Error& error) {
    return error.domain == posix::domain && error.code != posix::quotaExceeded && error.code != posix::inputOutput;
}

}  // namespace

Result<std::unique_ptr<Service>> AlbumService::open(Neighbourhood& neighbourhood) {
    return std::make_unique<AlbumService>(
        neighbourhood, TRY(albums::Records::open(neighbourhood.storage, neighbourhood.random.uuid().text())));
}

void AlbumService::received(Caller& caller, const Frame& frame) {
    if (auto request = frame.as<Request>()) waiting_[caller.number] = {&caller, std::move(*request)};
    serveWaiting();
}

void AlbumService::serveWaiting() {
    std::erase_if(waiting_, [&](const auto& entry) {
        const auto& [caller, request] = entry.second;
        if (!neighbourhood_.layout.isOnline(caller->device, id)) return false;
        const ether::DeviceInfo& device = neighbourhood_.layout.find(caller->device)->info;
        // Right after a sign-in a request can overtake the news of it.
        if (request.personID != glimvar::personIDOf(device.account, device.accountID)) return false;
        caller->send(answer(device, request));
        return true;
    });
}

ether::albums::Answer AlbumService::answer(const ether::DeviceInfo& device, const Request& request) {
    using enum Answer::Outcome;
    if (device.account.empty() || device.addresses.empty() || request.realm > glimvar::Realm::albums)
        return {request.ticket, tryAgain, posixError(posix::accessDenied, "the device has no account")};
    if (request.needsPassword)
        return {request.ticket, needsPassword, posixError(posix::accessDenied, "the account needs its password")};

    Answer answer{request.ticket};
    for (const auto& [key, usual] : glimvar::usualConfiguration) {
        const double given = request.serverBag.get(key, usual);
        answer.configuration[key] = given >= 0 && given < 1e9 ? given : usual;
    }
    const albums::Asker asker(device);
    const Error error = (request.deed ? perform(asker, request, answer) : listChanges(asker, request, answer)).error();
    if (!error) return answer;
    if (error.is(posix::domain, posix::quotaExceeded))
        return {request.ticket, quotaExceeded, error,
                std::max(1.0, answer.configuration.get(glimvar::quotaRetryKey, 0.0))};
    if (!isFinal(error)) etherdLog.error("The album service has failed: %{public}@", error);
    return {request.ticket, isFinal(error) ? refused : tryAgain, error};
}

Result<void> AlbumService::listChanges(const albums::Asker& asker, const Request& request, Answer& answer) {
    TRY(records_.renewIfBehind(request.position, neighbourhood_.random.uuid().text()));
    const std::string epoch = records_.epochFor(asker);
    answer.position = {epoch, request.position.epoch == epoch ? request.position.change : 0};
    albums::Visit visit(records_, asker, request.realm, now());
    const auto changes = TRY(records_.changesSince(asker, request.realm, answer.position.change, changesInPageMax));
    for (const auto& [number, GUID] : changes) {
        TRY(visit.show(GUID, answer));
        answer.position.change = number;
    }
    answer.hasMore = changes.size() == changesInPageMax;
    return {};
}

Result<void> AlbumService::perform(const albums::Asker& asker, const Request& request, Answer& answer) {
    StorageService* storage = neighbourhood_.service<StorageService>();
    if (!storage) return posixError(posix::inputOutput, "there is no storage");
    albums::Visit visit(records_, asker, request.realm, now());
    const Result<void> done = records_.transaction([&]() -> Result<void> {
        TRY(visit.perform(*request.deed, answer.configuration.get(glimvar::quotaKey, 0.0),
                          std::bind_front(&StorageService::keep, storage)));
        for (const std::string& GUID : visit.touched) TRY(visit.show(GUID, answer));
        return push(visit.concerned, request.realm, asker.device.id);
    });

    if (done)
        for (const std::string& url : visit.freedFiles) (void)storage->remove(url);
    // A deletion names files of a photo that was never added.
    const bool areFutile = isFinal(done.error()) || (done && request.deed->verb != glimvar::Deed::Verb::add);
    for (const glimvar::MSAsset& asset : request.deed->object.assets)
        if (areFutile && asset.receipt.owner == asker.device.id) storage->discard(asset.receipt);
    return done;
}

Result<void> AlbumService::push(const std::set<albums::Party>& concerned, glimvar::Realm realm,
                                const DeviceID& except) {
    PushService* pushes = neighbourhood_.service<PushService>();
    const char* topic = realm == glimvar::Realm::stream ? glimvar::streamPushTopic : glimvar::albumsPushTopic;
    for (const ether::Resident& resident : neighbourhood_.layout.residents) {
        const ether::DeviceInfo& device = resident.info;
        const auto isConcerned = [&](const albums::Party& party) { return concerned.contains(party); };
        if (device.id == except || device.account.empty() ||
            std::ranges::none_of(albums::Asker(device).parties, isConcerned))
            continue;
        if (!pushes ||
            !pushes->pushToDevice(device, topic,
                                  {{glimvar::pushPersonKey, glimvar::personIDOf(device.account, device.accountID)}}))
            return posixError(posix::inputOutput, "a push cannot be stored");
    }
    return {};
}

}  // namespace etherd
