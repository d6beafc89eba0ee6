/*
 * Turns a request dictionary into work for the agent and reports the outcome through a completion.
 * The entry point only queues the request. On the agent's dispatch queue its "requestType" then
 * picks a single server task, the creation and fetching of a test identity, or a local action.
 * Input that is refused comes back as an error before anything is started, and the dispatcher
 * passes that error to the completion. Once a task has been started, its own response handler
 * answers instead, so a new branch must use one of these two ways and not both.
 */
#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/FindPersonHashes.h"
#include "VelmarIDAgent/SDVelmarIDAgent.h"
#include "platform/crypto/CertificateAuthority.h"
#include "platform/values/PropertyList.h"

namespace {

using TaskType = SDVelmarIDServerTask::Type;

// The empty result isn't an error yet: performRequest goes on to compare the text with
// "createAndFetchCert" and then with the names that performOtherTask knows.
std::optional<TaskType> taskTypeOf(std::string_view requestType) {
    if (requestType == "createCert") return TaskType::createCertificate;
    if (requestType == "fetchCert") return TaskType::fetchCertificate;
    if (requestType == "getMyInfo") return TaskType::getMyInfo;
    if (requestType == "findPerson") return TaskType::findPerson;
    return {};
}

Result<std::string> requiredText(const Dictionary& info, std::string_view key) {
    if (const auto* text = info.find<std::string>(key)) return *text;
    return SFStatusError(kSFStatusParameter);
}

Result<Dictionary> findPersonBody(const Dictionary& info) {
    Dictionary body;
    // Either list may be left out: info with "phones" alone gives a body with "phones" alone. A
    // list that is there but yields no hashes fails the whole request, even if the other one was
    // good. With neither list the body stays empty and the request is refused as a parameter
    // error.
    for (const std::string_view key : {"emails", "phones"}) {
        if (!info.find<Array>(key)) continue;
        const auto hashes = SDVelmarIDEncodeFindPersonSearchArray(textsIn(info.at(key)), Reversed::no);
        if (hashes.empty()) return SFStatusError(velmarIDStatus::internal);
        body[key] = toArray(hashes);
    }
    if (body.empty()) return SFStatusError(kSFStatusParameter);
    return body;
}

Result<Dictionary> bodyOf(TaskType type, const std::string& velmarID, const Dictionary& info) {
    if (type == TaskType::findPerson) return findPersonBody(info);
    if (type == TaskType::getMyInfo) return getMyInfoBody(info.get("certificateSN", ""), info.get("vrid", ""));
    // Nobody could use this key afterwards, so it stays out of the keychain.
    if (type == TaskType::createCertificate)
        return Dictionary{{"csr", makeSigningRequest(PrivateKey::generate(), velmarID)}};
    // Of the four types that taskTypeOf returns, only fetchCertificate gets this far. A type added
    // there needs a branch of its own above, or it will be asked for a certificate token.
    const std::string token = TRY(requiredText(info, "certificateToken"));
    return Dictionary{{"certificateToken", token}};
}

}  // namespace

void SDVelmarIDAgent::requestWithInfo(Dictionary info, RequestCompletion completion) {
    // The code further on calls the completion without checking it, and calling an empty
    // std::function would throw.
    if (!completion) completion = [](const Result<std::string>&) {};
    // The captured shared pointer keeps the agent alive until the block has run, so the agent must
    // itself be owned by a shared pointer.
    dispatchQueue_->async([self = shared_from_this(), info = std::move(info), completion = std::move(completion)] {
        self->performRequest(info, completion);
    });
}

void SDVelmarIDAgent::performRequest(const Dictionary& info, const RequestCompletion& completion) {
    const std::string requestType = info.get("requestType", "");
    Error error;
    // An error returned here means that nothing was started, and the last line of this method
    // reports it. Without an error, the first two branches leave the answer to the response
    // handler, while the local actions are finished already and answer "Done" at once.
    if (const auto type = taskTypeOf(requestType))
        error = performServerTask(*type, info, completion).error();
    else if (requestType == "createAndFetchCert")
        error = createAndFetchCertificate(info, completion).error();
    else if (!(error = performOtherTask(requestType, info).error()))
        completion("Done");
    if (error) completion(error);
}

Result<void> SDVelmarIDAgent::performServerTask(TaskType type, const Dictionary& info,
                                                const RequestCompletion& completion) {
    // A search for people is made in the name of the signed-in account, while the other types must
    // name an ID in the info. Both this and the body come before the old task is invalidated, so a
    // refused request leaves a running task alone.
    const std::string velmarID = type == TaskType::findPerson ? state_.velmarID : TRY(requiredText(info, "velmarID"));
    const Dictionary body = TRY(bodyOf(type, velmarID, info));

    if (task_) task_->invalidate();
    task_ = std::make_shared<SDVelmarIDServerTask>(type, velmarID, body);
    // The handler holds copies of the type and the completion and nothing of the agent, so it
    // doesn't depend on the agent's lifetime.
    task_->responseHandler = [type, completion](const Result<Dictionary>& response) {
        if (!response) return completion(response.error());
        completion(formatText("Server Task Type: %d\nResponse Info: %@", type, *response));
    };
    task_->activate();
    return {};
}

Result<void> SDVelmarIDAgent::createAndFetchCertificate(const Dictionary& info, const RequestCompletion& completion) {
    const std::string velmarID = TRY(requiredText(info, "velmarID"));
    if (testIdentityRequest_) testIdentityRequest_->invalidate();
    testIdentityRequest_ = std::make_shared<SDVelmarIDIdentityRequest>(velmarID);
    testIdentityRequest_->responseHandler = [completion](const Result<SFVelmarIDIdentity>& identity) {
        if (!identity) return completion(identity.error());
        identity->removeFromKeychain();  // it is only shown
        completion(identity->description());
    };
    testIdentityRequest_->activate();
    return {};
}

Result<void> SDVelmarIDAgent::performOtherTask(const std::string& requestType, const Dictionary& info) {
    if (requestType == "triggerPush") {
        account_log.info("Trigger push");
        pushReceived("(null)");
    } else if (requestType == "triggerVerify") {
        account_log.info("Trigger verify");
        handlePeriodicVerifyTimerFired();
    } else if (requestType == "removeVelmarID") {
        account_log.info("Remove Velmar ID Request");
        clearAccount();
    } else if (requestType == "setMetaInfo") {
        account_log.info("Set Meta Info Request");
        const std::string key = TRY(requiredText(info, "key"));
        // Any other value would make all of the stored meta-info unreadable.
        const Value& value = info.at("value");
        // Null passes this check on purpose: setMetaInfoValue takes it as the wish to erase the
        // key.
        if (!value.isNull() && !plist::canHold(Dictionary{{key, value}})) return SFStatusError(kSFStatusParameter);
        setMetaInfoValue(value, key);
    } else {
        account_log.fault("### Unsupported request type %@", requestType);
        return SFStatusError(kSFStatusParameter);
    }
    return {};
}
