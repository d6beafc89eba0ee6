#pragma once

#include "Daemon/core/CoreRegistry.h"

// What the client service asks of the account agent, which publishes it in the Program. It is called on the service's
// queue, and its completions may come from any. A record is archive(record), or null where there is none.
struct AccountRequestProvider {
    virtual ~AccountRequestProvider() = default;

    virtual Value accountForVelmarID(const std::string& velmarID) = 0;
    virtual Value myAccount() = 0;
    virtual void personInfoWithEmailOrPhone(const std::string& emailOrPhone,
                                            std::function<void(Value record, Error)> completion) = 0;
    virtual void requestWithInfo(const Dictionary& info, std::function<void(Dictionary, Error)> completion) = 0;
    virtual Dictionary statusInfo() = 0;
};

// The rows of SFAccountRequests. Without the provider they answer kSFStatusNotPrepared.
void addAccountRequestRows(CoreRegistry& registry);
