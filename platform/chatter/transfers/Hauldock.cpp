/*
 * Has an agent upload and download files and turns its replies into results. upload() and
 * download() fill in a request under a fresh identifier; ask() sends it, passes progress on and
 * sorts the reply into success or error. The subscription they return keeps the request alive, so
 * the caller holds it until the outcome has come.
 */
#include "platform/chatter/transfers/Hauldock.h"

#include <cerrno>

#include "platform/chatter/AgentRequest.h"
#include "platform/kondu/Interface.h"
#include "platform/qdn/Topics.h"
#include "platform/queues/Device.h"

namespace Hauldock {

using namespace ferrywright;

namespace {

// Each has an identifier of its own, so that a late cancel meets no later attempt.
Request newTransferRequest() {
    return {.transferID = Device::current().random.uuid().text(), .topic = std::string(qdn::quilletTopic)};
}

template <class Reply>
std::shared_ptr<AgentRequest> ask(const Request& request, Progressed progressed,
                                  std::function<void(Result<Reply>)> done) {
    const auto replied = [done](const Result<Dictionary>& answer) {
        if (!answer) return done(answer.error());
        const auto reply = recordFields::decode<Reply>(*answer);
        // An answer may arrive and still report a failure. If it names no error it becomes
        // badMessage, which mayWorkLater() does not list, so Downloads gives the file up.
        if (reply.success) return done(reply);
        done(reply.error ? reply.error : posixError(posix::badMessage, "it could not be decrypted"));
    };
    const auto said = [progressed](const Dictionary& message) {
        if (message.get("__message_type__", 0) == Progress::ownType)
            progressed(recordFields::decode<Progress>(message));
    };
    return std::make_shared<AgentRequest>(serviceName, recordFields::encode(request),
                                          AgentRequest::Handlers{replied, said});
}

}  // namespace

Subscription upload(const Path& file, Progressed progressed, std::function<void(Result<StoredFile>)> done) {
    Request request = newTransferRequest();
    request.isSend = request.encryptFile = true;
    request.transferURL = file;
    const auto asked = ask<SendReply>(request, std::move(progressed), [done](const Result<SendReply>& reply) {
        if (!reply) return done(reply.error());
        done(StoredFile{reply->requestURLString, reply->ownerID, reply->signature, reply->encryptionKey,
                        static_cast<std::uint64_t>(reply->fileSize)});
    });
    // Cancels by the identifier of this attempt; holding asked keeps the request there to be told.
    return Subscription([asked, transferID = request.transferID] {
        asked->tell(recordFields::encode(Request{.cancelSend = true, .transferID = transferID}));
    });
}

Subscription download(const StoredFile& stored, const Path& file, Progressed progressed,
                      std::function<void(Result<void>)> done) {
    Request request = newTransferRequest();
    request.urlString = stored.url;
    request.ownerID = stored.owner;
    request.signature = stored.signature;
    request.decryptionKey = stored.key;
    request.fileSize = stored.size;
    request.receivePath = file;
    // The function is empty: what counts is that it holds the request. Dropping it sends no
    // cancel, so the agent may still write the file afterwards.
    return Subscription(
        [asked = ask<ReceiveReply>(request, std::move(progressed),
                                   [done](const Result<ReceiveReply>& reply) { done(reply.error()); })] {});
}

bool mayWorkLater(const Error& error) {
    // These tell of the state of the machine, not of the file: with a full disk the download is
    // tried again later. An error that is neither listed nor an interruption counts as final.
    for (const posix::Code code :
         {posix::networkDown, posix::noSpace, posix::quotaExceeded, posix::busy, posix::inputOutput, posix::noMemory,
          posix::fromErrno(EMFILE), posix::fromErrno(ENFILE)})
        if (error.is(posix::domain, code)) return true;
    return kondu::isFailure(error, kondu::Failure::interrupted);
}

}  // namespace Hauldock
