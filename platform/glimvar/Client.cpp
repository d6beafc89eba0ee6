#include "platform/glimvar/Client.h"

#include "platform/queues/Program.h"

namespace glimvar {

namespace {

constexpr int attemptsMax = 8;  // a client that is refused sees the same as one whose lumend has ended

}  // namespace

kondu::Connection& Client::connectionTo(Realm realm) {
    std::shared_ptr<kondu::Connection>& connection = connections_[static_cast<int>(realm)];
    if (!connection) {
        const bool wakes = wakes_ == Wakes::lumend;
        const char* service = realm == Realm::stream ? (wakes ? kMSKonduServiceName : kMSNoWakeKonduServiceName)
                                                     : (wakes ? kMSGAServiceName : kMSGANoWakeServiceName);
        connection = kondu::Connection::toService(service, Program::current().makeQueue("glimvar client"));
        connection->connectsAgain = false;
    }
    return *connection;
}

Result<void> Client::repeat(Realm realm, const std::function<Error(kondu::Connection&)>& attempt) {
    for (int attempts = 1;; ++attempts) {
        const Error error = attempt(connectionTo(realm));
        if (!isFailure(error, kondu::Failure::interrupted) && !isFailure(error, kondu::Failure::invalid)) return error;
        connections_[static_cast<int>(realm)].reset();
        if (attempts == attemptsMax || wakes_ == Wakes::nobody) return error;
    }
}

Result<Dictionary> Client::request(std::string_view name, Dictionary arguments) {
    arguments[kMSGAFunctionNameKey] = name;
    if (!arguments.contains(kMSGAPersonIDKey)) arguments[kMSGAPersonIDKey] = personID;
    if (arguments.at(kMSGAPersonIDKey).isNull()) arguments.erase(kMSGAPersonIDKey);
    Result<Dictionary> reply = Dictionary();
    TRY(repeat(Realm::albums, [&](kondu::Connection& lumend) {
        return (reply = lumend.sendAndWait(arguments, replyTimeMax_)).error();
    }));
    return reply;
}

Result<Value> Client::result(std::string_view name, Dictionary arguments) {
    const Dictionary reply = TRY(request(name, std::move(arguments)));
    if (const auto error = unarchive<Error>(reply.at(kMSGAErrorKey))) return *error;
    return reply.at(kMSGARetvalKey);
}

void Client::pingInForeground() {
    connectionTo(Realm::albums)
        .send({{kMSGAFunctionNameKey, kMSGASetIsUIForegroundFn},
               {kMSGAPersonIDKey, personID},
               {kMSGAIsUIForegroundKey, true}},
              [](const auto&) {});
}

// The question follows the call on one connection, so its answer shows that the call has arrived.
Result<bool> Client::afterStreamCall(const std::function<void(MSDaemonProtocols&)>& call,
                                     void (MSDaemonProtocols::*question)(kondu::Reply<bool, Error>)) {
    bool answer = false;
    TRY(repeat(Realm::stream, [&](kondu::Connection& lumend) {
        Error failure;
        if (call) call(*lumend.remote<MSDaemonProtocols>());
        const auto remote = lumend.synchronousRemote<MSDaemonProtocols>(replyTimeMax_);
        (*remote.*question)([&](bool answered, Error error) {
            answer = answered;
            failure = std::move(error);
        });
        return failure;
    }));
    return answer;
}

Result<bool> Client::isStreamBusy() { return afterStreamCall({}); }

Result<bool> Client::isFetchingChanges(Realm realm) {
    if (realm == Realm::stream) return afterStreamCall({}, &MSDaemonProtocols::isFetchingChanges);
    return TRY(result(kMSGAIsFetchingChangesFn)) == Value(true);
}

Result<void> Client::pollStream() {
    return afterStreamCall([&](MSDaemonProtocols& lumend) { lumend.pollForSubscriptionUpdatesForPersonID(personID); })
        .error();
}

Result<void> Client::deleteAssetCollections(const std::vector<Item>& collections) {
    return afterStreamCall([&](MSDaemonProtocols& lumend) { lumend.deleteAssetCollections(collections, personID); })
        .error();
}

Result<void> Client::enqueueAssetCollections(const std::vector<Item>& collections) {
    Error refusal;
    TRY(repeat(Realm::stream, [&](kondu::Connection& lumend) {
        Error failure;
        lumend.synchronousRemote<MSDaemonProtocols>(replyTimeMax_)
            ->enqueueAssetCollections(collections, personID, [&](const Dictionary& reply, Error error) {
                refusal = unarchive<Error>(reply.at(kMSCKonduReplyError)).value_or(Error());
                failure = std::move(error);
            });
        return failure;
    }));
    return refusal;
}

}  // namespace glimvar
