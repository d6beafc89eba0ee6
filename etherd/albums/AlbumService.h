#pragma once

#include "etherd/Neighbourhood.h"
#include "etherd/albums/Visit.h"

namespace etherd {

// Keeps each account's photo stream and the shared albums; their files lie in the storage. It commits before it
// answers, and pushes before it commits: a push only says "ask", so one too many does no harm.
class AlbumService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::albums;
    static constexpr std::size_t changesInPageMax = 64;

    static Result<std::unique_ptr<Service>> open(Neighbourhood& neighbourhood);
    AlbumService(Neighbourhood& neighbourhood, albums::Records records)
        : neighbourhood_(neighbourhood), records_(std::move(records)) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override { waiting_.erase(caller.number); }
    void layoutChanged() override { serveWaiting(); }

private:
    using Request = ether::albums::Request;
    using Answer = ether::albums::Answer;

    void serveWaiting();
    Answer answer(const ether::DeviceInfo& device, const Request& request);
    Result<void> listChanges(const albums::Asker& asker, const Request& request, Answer& answer);
    Result<void> perform(const albums::Asker& asker, const Request& request, Answer& answer);
    Result<void> push(const std::set<albums::Party>& concerned, glimvar::Realm realm, const DeviceID& except);
    Date now() const { return neighbourhood_.queue->engine.wallTime(); }

    Neighbourhood& neighbourhood_;
    albums::Records records_;
    std::map<std::uint64_t, std::pair<Caller*, Request>> waiting_;
};

}  // namespace etherd
