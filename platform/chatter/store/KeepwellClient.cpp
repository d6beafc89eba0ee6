#include "platform/chatter/store/KeepwellClient.h"

#include <algorithm>

#include "platform/chatter/store/KeepwellProtocol.h"
#include "platform/queues/Program.h"

KeepwellClient::KeepwellClient()
    : connection_(kondu::Connection::toService(keepwell::serviceName, Program::current().makeQueue("Keepwell"))) {}

Result<Dictionary> KeepwellClient::ask(const Dictionary& request) {
    constexpr Duration answerLimit = 60s;
    for (int repeatsLeft = 3;; --repeatsLeft) {
        Result<Dictionary> reply = connection_->sendAndWait(request, answerLimit);
        if (kondu::isFailure(reply.error(), kondu::Failure::interrupted) && repeatsLeft > 0) continue;
        if (const auto failure = reply ? unarchive<Error>(reply->at("error")) : std::nullopt) return *failure;
        return reply;
    }
}

Result<std::int64_t> KeepwellClient::greatestRow() {
    return TRY(ask({{"request", keepwell::greatestRow}})).get("row", std::int64_t{0});
}

Result<std::vector<IMItem>> KeepwellClient::messagesBetweenRows(std::int64_t first, std::int64_t last) {
    std::vector<IMItem> items;
    for (;; first = items.back().rowID) {
        const Dictionary reply =
            TRY(ask({{"request", keepwell::messagesBetweenRows}, {"first", first}, {"last", last}}));
        std::vector<IMItem> some = CHBCreateIMMessageItemsFromSerializedArray(reply.get("messages", Array()));
        const bool goesOn = reply.get("more", false) && !some.empty();
        std::ranges::move(some, std::back_inserter(items));
        if (!goesOn) return items;
    }
}
