#pragma once

#include "account-service/AccountService.h"
#include "account-service/AnswerScript.h"
#include "platform/http/HttpServer.h"

// Serves the accounts in the folder of the program's device over HTTPS, on the program's Network, from its creation
// on. Lives on the main queue.
class AccountServer {
public:
    struct Options {
        std::uint16_t port = 0;                                        // 0: the system chooses
        std::string interface;                                         // empty: all
        std::function<void(const AccountRequest&, int status)> heard;  // optional
    };

    AccountServer(const AccountAuthority& authority, Options options);

    std::optional<std::uint16_t> port() const { return server_.port(); }  // nothing when it cannot listen

private:
    using Connection = std::shared_ptr<HttpServerConnection>;

    void read(const Connection& connection, const HttpServerConnection::Request& request);
    void serve(const Connection& connection, const HttpServerConnection::Request& request, const Result<Bytes>& body);

    const Options options_;
    const std::shared_ptr<AccountService> service_;
    const std::shared_ptr<Queue> queue_, signInQueue_;
    const AnswerScript script_;
    Lifetime lifetime_;  // before the server, whose callbacks it guards
    HttpServer server_;
};
