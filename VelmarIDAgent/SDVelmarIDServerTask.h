#pragma once

#include "VelmarIDAgent/SDVelmarIDToken.h"
#include "platform/accounts/AccountSession.h"
#include "vuvidir/Queues.h"

// A request with the headers that the account server expects.
HttpClientRequest SDVelmarIDMutableURLRequest(HttpUrl url, const std::string& comboToken);

struct SDVelmarIDURLResponse {
    explicit SDVelmarIDURLResponse(const AccountServerAnswer& answer);

    int statusCode;
    std::optional<Dictionary> responseInfo;  // nothing unless the body is a JSON dictionary and says so
};

// One request to the account server and its answer. Made with std::make_shared, set up, activated once and answered
// once, on its queue; activate() and invalidate() are for any. All its errors are of SFVelmarIDErrorDomain.
class SDVelmarIDServerTask : public std::enable_shared_from_this<SDVelmarIDServerTask> {
public:
    enum class Type { createCertificate = 0, fetchCertificate = 1, getMyInfo = 2, findPerson = 3 };

    SDVelmarIDServerTask(Type type, std::string velmarID, Dictionary info)
        : type(type), velmarID(std::move(velmarID)), taskInfo(std::move(info)) {}

    void activate();
    // Answers "cancelled" at once. A request that is on its way still goes out.
    void invalidate();

    const Type type;
    const std::string velmarID;  // whose token authorises the request
    const Dictionary taskInfo;   // the request's body
    std::shared_ptr<Queue> dispatchQueue = SFMainQueue();
    std::function<void(Result<Dictionary>)> responseHandler;  // gets the keys of `infoKey`

private:
    void activateOnQueue();
    void invalidateOnQueue();
    bool isTaskInfoValid() const;
    void handlePNQToken(const Result<PNQToken>& token);
    std::optional<HttpClientRequest> urlRequest(const PNQToken& token) const;
    void handleTaskResponse(const Result<AccountServerAnswer>& answer);
    Result<Dictionary> resultOf(const SDVelmarIDURLResponse& response) const;
    void submitMetrics(const SDVelmarIDURLResponse& response) const;
    void respond(Result<Dictionary> result);

    bool activated_ = false, invalidated_ = false;
};

Dictionary getMyInfoBody(const std::string& certificateSerialNumber, const std::string& validationRecordID);
