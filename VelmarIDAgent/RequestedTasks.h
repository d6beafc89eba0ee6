#pragma once

#include "VelmarIDAgent/SDVelmarIDIdentityRequest.h"

// Requests to the account server that a developer asks for, one of each of the two kinds at a time. What they bring is
// shown and not kept. Lives on the main queue.
class RequestedTasks {
public:
    using Completion = std::function<void(Result<std::string>)>;

    // Nothing: the type is another. An error: the completion will not come.
    std::optional<Result<void>> perform(const std::string& requestType, const std::string& ownVelmarID,
                                        const Dictionary& info, const Completion& completion);
    void invalidate();

private:
    Result<void> performServerTask(SDVelmarIDServerTask::Type type, const std::string& ownVelmarID,
                                   const Dictionary& info, const Completion& completion);
    Result<void> createAndFetchCertificate(const Dictionary& info, const Completion& completion);

    std::shared_ptr<SDVelmarIDIdentityRequest> testIdentityRequest_;
    std::shared_ptr<SDVelmarIDServerTask> task_;
};
