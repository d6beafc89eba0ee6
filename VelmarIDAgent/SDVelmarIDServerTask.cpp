#include "VelmarIDAgent/SDVelmarIDServerTask.h"

#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/metrics/ServiceRecords.h"
#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/ServerAnswers.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/metrics/Metrics.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view jsonType = "application/json";
constexpr std::int32_t unreadableBodyCode = -1;

struct TaskKind {
    std::string_view name, bagKey;
    std::optional<Dictionary> (*parse)(const Dictionary& answer, Date now);
};

// By the number of the type.
constexpr TaskKind taskKinds[] = {
    {"Create Certificate", "createCertificate", parseCreateCertificateAnswer},
    {"Fetch Certificate", "fetchCertificate", parseFetchCertificateAnswer},
    {"Get My Info", "getMyInfo", parseGetMyInfoAnswer},
    {"Find Person", "findPerson", parseFindPersonAnswer},
};

const TaskKind& kindOf(SDVelmarIDServerTask::Type type) { return taskKinds[static_cast<int>(type)]; }

std::string headerNames(const HttpHeaders& headers) {
    std::vector<std::string> names;
    for (const auto& field : headers.fields()) names.push_back(field.first);
    return join(names, ", ");
}

}  // namespace

HttpClientRequest SDVelmarIDMutableURLRequest(HttpUrl url, const std::string& comboToken) {
    const std::string model = withoutControlCharacters(Facts().get(facts::modelCode));
    HttpHeaders headers{{"Content-Type", std::string(jsonType)},
                        {"X-Xmz-Client-Info", "<" + model + "> <Linux> <com.velmar.conveyd>"}};
    if (const auto identifier = AccountServerBag().uniqueDeviceID(Device::current().random))
        headers.add("X-Xmz-Device-ID", *identifier);
    else
        account_log.error("### VelmarIDDeviceID failed with err %d", velmarIDStatus::internal);
    headers.add("X-Velmar-PNQ-Token", comboToken);
    return {.url = std::move(url), .headers = std::move(headers)};
}

SDVelmarIDURLResponse::SDVelmarIDURLResponse(const AccountServerAnswer& answer) : statusCode(answer.status) {
    if (!lowerAscii(answer.contentType).starts_with(jsonType)) return;
    const Result<Value> value = json::read(asText(answer.body));
    if (!value)
        account_log.error("### JSON -> Data failed with error %@", value.error());
    else if (!(responseInfo = value->to<Dictionary>()))
        account_log.error("### JSON object not a dictionary");
}

void SDVelmarIDServerTask::activate() {
    dispatchQueue->async([self = shared_from_this()] { self->activateOnQueue(); });
}

void SDVelmarIDServerTask::invalidate() {
    dispatchQueue->async([self = shared_from_this()] { self->invalidateOnQueue(); });
}

void SDVelmarIDServerTask::activateOnQueue() {
    if (activated_) return account_log.error("### Already activated");
    if (invalidated_) {
        account_log.error("### Object invalidated");
        return respond(SFVelmarIDError(velmarIDStatus::cancelled));
    }
    account_log.info("Activate");
    if (!isTaskInfoValid()) return respond(SFVelmarIDError(kSFStatusParameter));
    activated_ = true;
    SDVelmarIDGetPNQToken(velmarID, dispatchQueue,
                          [self = shared_from_this()](const Result<PNQToken>& token) { self->handlePNQToken(token); });
}

void SDVelmarIDServerTask::invalidateOnQueue() {
    if (std::exchange(invalidated_, true)) return account_log.error("### Object invalidated");
    account_log.info("Invalidate %{public}@ server task", kindOf(type).name);
    if (activated_) respond(SFVelmarIDError(velmarIDStatus::cancelled));
}

bool SDVelmarIDServerTask::isTaskInfoValid() const {
    const auto hasText = [this](std::string_view key) { return taskInfo.find<std::string>(key) != nullptr; };
    const auto listsOne = [this](std::string_view key) { return taskInfo.get(key, Array()).size() == 1; };
    switch (type) {
        case Type::createCertificate: return taskInfo.size() == 1 && hasText("csr");
        case Type::fetchCertificate: return taskInfo.size() == 1 && hasText("certificateToken");
        case Type::getMyInfo: return taskInfo.size() == 2 && hasText("serialNumber") && hasText("clientElbonId");
        case Type::findPerson: return taskInfo.size() == 1 && (listsOne("emails") || listsOne("phones"));
    }
    return false;
}

void SDVelmarIDServerTask::handlePNQToken(const Result<PNQToken>& token) {
    dispatchQueue->assertCurrent();
    if (invalidated_) return;
    if (!token) {
        account_log.error("### Get PNQ token failed with error %d", token.error().code);
        return respond(SFVelmarIDError(velmarIDStatus::noToken));
    }
    const auto request = urlRequest(*token);
    if (!request) return respond(SFVelmarIDError(velmarIDStatus::internal));

    account_log.info("Sending %{public}@ server task", kindOf(type).name);
    account_log.write(logLevel::verbose, "Headers %{public}@, body of %d bytes",
                      {headerNames(request->headers), request->body.size()});
    sendToAccountServer(
        dispatchQueue, *request, Connectivity::awaited,
        [self = shared_from_this()](const Result<AccountServerAnswer>& answer) { self->handleTaskResponse(answer); });
}

std::optional<HttpClientRequest> SDVelmarIDServerTask::urlRequest(const PNQToken& token) const {
    const auto comboToken = SDVelmarIDCreateComboTokenBase64(token);
    const auto url = AccountServerBag().server().urlFor(kindOf(type).bagKey);
    account_log.info("URL for task type %{public}@: %@", kindOf(type).name, url);
    if (!comboToken || !url) return {};
    HttpClientRequest request = SDVelmarIDMutableURLRequest(*url, *comboToken);
    request.body = toBytes(json::write(taskInfo));
    return request;
}

void SDVelmarIDServerTask::handleTaskResponse(const Result<AccountServerAnswer>& answer) {
    dispatchQueue->assertCurrent();
    if (!answer) {
        account_log.error("### %{public}@ server task failed with error %d", kindOf(type).name, answer.error().code);
        return respond(SFVelmarIDError(answer.error().code));
    }
    account_log.info("Received %{public}@ server task response with status %ld", kindOf(type).name, answer->status);
    const SDVelmarIDURLResponse response(*answer);
    submitMetrics(response);
    respond(resultOf(response));
}

Result<Dictionary> SDVelmarIDServerTask::resultOf(const SDVelmarIDURLResponse& response) const {
    // A refused token has to be told from other failures whatever the body is, or it would be sent for ever.
    if (!response.responseInfo && response.statusCode != httpStatus::unauthorized) {
        account_log.error("### No response JSON. Response status code %d", response.statusCode);
        return SFVelmarIDError(velmarIDStatus::response);
    }
    const Dictionary answer = response.responseInfo.value_or(Dictionary());
    if (response.statusCode != httpStatus::ok || answer.get("responseCode", std::int64_t{0}) != 0)
        return errorOfAnswer(response.statusCode, answer);
    if (auto info = kindOf(type).parse(answer, dispatchQueue->engine.wallTime())) return std::move(*info);
    return SFVelmarIDError(velmarIDStatus::incompleteResponse);
}

void SDVelmarIDServerTask::submitMetrics(const SDVelmarIDURLResponse& response) const {
    QMTSharingCMS2ServerTaskResponse record;
    record.httpStatusCode = response.statusCode;
    record.errorCode = response.responseInfo ? response.responseInfo->get("responseCode", 0) : unreadableBodyCode;
    record.type = static_cast<std::uint32_t>(type);
    record.krdsEnv = AccountServerBag().environment();
    SFQMTSubmit(metricID::cms2ServerTaskResponse, record);
    SFMetricsLog("com.velmar.sharing.VXAServerTaskResponse", record.dictionary());
}

void SDVelmarIDServerTask::respond(Result<Dictionary> result) {
    if (const auto handler = std::exchange(responseHandler, nullptr)) handler(std::move(result));
}

Dictionary getMyInfoBody(const std::string& certificateSerialNumber, const std::string& validationRecordID) {
    return {{"serialNumber", certificateSerialNumber}, {"clientElbonId", validationRecordID}};
}
