#include "Daemon/core/SDKonduConnection.h"

#include <algorithm>

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/core/SDKonduServer.h"
#include "vuvidir/Errors.h"

void SDKonduConnection::receive(kondu::Call call) {
    server.dispatchQueue->assertCurrent();
    const auto& rows = server.registry->requests;
    const auto row = std::ranges::find(rows, call.method, &ClientRequest::method);
    if (row == rows.end()) {
        gLogCategory_SDKonduConnection.error("### %{public}@ asked for the unknown request %@", clientName(peer),
                                             call.method);
        return call.reply.fail(SFStatusError(kSFStatusNotPrepared));
    }
    if (!peer.hasEntitlement(row->entitlement)) {
        gLogCategory_SDKonduConnection.error("### %{public}@ lacks the entitlement '%{public}@' for %{public}@: %d",
                                             clientName(peer), row->entitlement, row->label,
                                             kSFStatusMissingEntitlement);
        return call.reply.fail(SFStatusError(kSFStatusMissingEntitlement));
    }
    gLogCategory_SDKonduConnection.info("%{public}@", row->label);
    row->handler(*this, std::move(call));
}
