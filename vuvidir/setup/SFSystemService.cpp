#include "vuvidir/setup/SFSystemService.h"

#include "vuvidir/setup/DialogueMessages.h"
#include "vuvidir/setup/SFSystemSession.h"

SFSystemService::SFSystemService(Keep keep) : keep_(std::move(keep)) {
    service_.identifier = SFServiceIdentifierSystem;
    service_.receivedRequestHandler = [this](const SFSessionInfo& session, const Dictionary&, const Dictionary& piece,
                                             const SFService::ObjectResponder& respond) {
        transferOf(session.sessionID).receive(piece, [respond](const Error& error) {
            respond(setup::statusOf(error), {}, {});
        });
    };
    service_.sessionEndedHandler = [this](const SFSessionInfo& session, const Error&) {
        transfers_.erase(session.sessionID);
    };
}

AffinorFileTransferSession& SFSystemService::transferOf(std::uint64_t sessionID) {
    const auto [found, isNew] = transfers_.try_emplace(sessionID, service_.dispatchQueue);
    AffinorFileTransferSession& transfer = found->second;
    if (!isNew) return transfer;
    transfer.itemSizeMax = SFProfileSizeMax;
    transfer.receivedItemHandler = [this](const AffinorFileTransferItem& item) {
        item.completionHandler(keep_(item.content).error());
    };
    transfer.activate();
    return transfer;
}
