#pragma once

#include "platform/accounts/AccountStore.h"
#include "platform/http/HttpTask.h"

// Asking the account server for terms, and telling it that they were accepted.
namespace accountTerms {

inline constexpr std::string_view pageRequest = "terms", agreeRequest = "agreeToTerms";
inline constexpr std::string_view setupAssistantFormat = "setup-assistant/xml";

bool needsToVerifyTerms();  // the primary account does; false without one

// For the page of the terms that the parameters name, without any credentials. Nothing: the device has no server.
std::optional<HttpClientRequest> makeGenericTermsRequest(const Dictionary& parameters);

// Adds what the server is told of this device. The account's credentials go with it only over HTTPS, and only to the
// host of `trusted`.
void addHeaders(HttpClientRequest& request, const Account& account, const HttpUrl& trusted);

// An address to which the credentials may not go is a failure. After a success the account needs to verify no more.
// Called on the queue, where the completion comes too, once and never from inside the call.
void reportAgreement(const std::shared_ptr<Queue>& queue, const std::optional<HttpUrl>& address, const Account& account,
                     const HttpUrl& trusted, std::function<void(Error)> completion);

}  // namespace accountTerms
