#pragma once

#include "platform/accounts/AccountServerBag.h"
#include "platform/http/HttpTask.h"
#include "platform/queues/Queue.h"

// The common name of the one certificate below the account anchor that the account server may show.
inline constexpr std::string_view accountServerCertificateName = "com.velmar.krds.account-server";

struct AccountServerAnswer {
    int status = 0;
    std::string contentType;
    Bytes body;
    std::string location;  // of a redirect

    Result<void> check() const;  // an error for any status but "OK"
};

enum class Connectivity { required, awaited };  // without a way to the host: fail, or wait up to an hour

// Sends one request, on a connection of its own, to a server that proves to be the one with that anchor. Called on
// the queue, where the completion comes too, once and never from inside the call. An address with "http://" proves
// nothing, and is for requests that hold no secret.
void sendToAccountServer(const std::shared_ptr<Queue>& queue, HttpClientRequest request, Connectivity connectivity,
                         std::function<void(Result<AccountServerAnswer>)> completion,
                         const std::string& anchorPem = AccountServerBag().server().anchorPem);
