#include "VelmarIDAgent/RequestedTasks.h"

#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/FindPersonHashes.h"
#include "platform/crypto/CertificateAuthority.h"
#include "vuvidir/SFVelmarIDErrors.h"

namespace {

using TaskType = SDVelmarIDServerTask::Type;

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
    const std::string token = TRY(requiredText(info, "certificateToken"));
    return Dictionary{{"certificateToken", token}};
}

}  // namespace

std::optional<Result<void>> RequestedTasks::perform(const std::string& requestType, const std::string& ownVelmarID,
                                                    const Dictionary& info, const Completion& completion) {
    if (requestType == "createAndFetchCert") return createAndFetchCertificate(info, completion);
    if (const auto type = taskTypeOf(requestType)) return performServerTask(*type, ownVelmarID, info, completion);
    return {};
}

void RequestedTasks::invalidate() {
    if (const auto request = std::exchange(testIdentityRequest_, nullptr)) {
        request->invalidate();
        account_log.info("Invalidated certificate request");
    }
    if (const auto task = std::exchange(task_, nullptr)) {
        task->invalidate();
        account_log.info("Invalidated server task");
    }
}

Result<void> RequestedTasks::performServerTask(TaskType type, const std::string& ownVelmarID, const Dictionary& info,
                                               const Completion& completion) {
    const std::string velmarID = type == TaskType::findPerson ? ownVelmarID : TRY(requiredText(info, "velmarID"));
    const Dictionary body = TRY(bodyOf(type, velmarID, info));

    if (task_) task_->invalidate();
    task_ = std::make_shared<SDVelmarIDServerTask>(type, velmarID, body);
    task_->responseHandler = [type, completion](const Result<Dictionary>& response) {
        if (!response) return completion(response.error());
        completion(formatText("Server Task Type: %d\nResponse Info: %@", type, *response));
    };
    task_->activate();
    return {};
}

Result<void> RequestedTasks::createAndFetchCertificate(const Dictionary& info, const Completion& completion) {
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
