#include "platform/accounts/AccountTerms.h"

#include <algorithm>

#include "platform/accounts/AccountAuthenticator.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/accounts/AccountSession.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"

namespace accountTerms {
namespace {

bool mayHaveCredentials(const HttpUrl& url, const HttpUrl& trusted) {
    return url.scheme == HttpUrl::Scheme::https && equalIgnoringCase(url.address.host, trusted.address.host);
}

HttpClientRequest jsonRequest(const HttpUrl& url, const Dictionary& body) {
    return {.url = url, .headers = {{"Content-Type", "application/json"}}, .body = toBytes(json::write(body))};
}

Result<void> noteAgreement(const Result<AccountServerAnswer>& answered, const Account& account) {
    const AccountServerAnswer answer = TRY(answered);
    TRY(answer.check());
    return Facts().update(facts::accountMustAcceptTerms, [&](bool& must) {
        if (Facts().get(facts::accountName) == account.username) must = false;
    });
}

}  // namespace

bool needsToVerifyTerms() { return AccountStore().primaryAccount() && Facts().get(facts::accountMustAcceptTerms); }

std::optional<HttpClientRequest> makeGenericTermsRequest(const Dictionary& parameters) {
    const auto url = AccountServerBag().server().urlFor(pageRequest);
    if (!url) return {};
    return jsonRequest(*url, parameters);
}

void addHeaders(HttpClientRequest& request, const Account& account, const HttpUrl& trusted) {
    if (mayHaveCredentials(request.url, trusted))
        if (const auto authorization = accountAuthorization(account))
            request.headers.add("Authorization", *authorization);

    const Facts device;
    const std::string version = device.get(facts::systemVersion);
    std::string country = device.get(facts::country);
    std::ranges::transform(country, country.begin(), [](unsigned char letter) { return std::toupper(letter); });
    request.headers.add("User-Agent", "VelmarAccount/1.0 Quolm/" + version);
    request.headers.add("X-XMz-Client-Info", "model=" + device.get(facts::modelCode) + "; system=" + version +
                                                 "; build=" + device.get(facts::systemBuild));
    request.headers.add("X-XMz-Country", country);
}

void reportAgreement(const std::shared_ptr<Queue>& queue, const std::optional<HttpUrl>& address, const Account& account,
                     const HttpUrl& trusted, std::function<void(Error)> completion) {
    if (!address || !mayHaveCredentials(*address, trusted))
        return queue->async(
            std::bind_front(completion, posixError(posix::badMessage, "the address is not the account server's")));
    HttpClientRequest request = jsonRequest(*address, {});
    addHeaders(request, account, trusted);
    sendToAccountServer(queue, std::move(request), Connectivity::required,
                        [account, completion](const Result<AccountServerAnswer>& answer) {
                            const Result<void> noted = noteAgreement(answer, account);
                            completion(noted ? Error() : noted.error());
                        });
}

}  // namespace accountTerms
