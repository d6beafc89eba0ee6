#include "account-service/AccountServer.h"

#include "platform/queues/Program.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "vuvidir/Queues.h"

namespace {

constexpr std::size_t requestSizeMax = 64 << 10;

void layOver(Dictionary& base, const Dictionary& fields) {
    for (const Entry& field : fields) {
        Value& value = base[field.key];
        if (value.as<Dictionary>() && field.value.as<Dictionary>())
            layOver(*value.as<Dictionary>(), *field.value.as<Dictionary>());
        else
            value = field.value;
    }
}

// Each answer ends its connection, or strangers could keep all the server's places with one request each.
void respond(HttpServerConnection& connection, const HttpServerConnection::Request& request,
             const AccountAnswer& answer) {
    HttpHeaders headers{{"Connection", "close"}};
    if (!answer.page.empty()) {
        headers.add("Content-Type", "application/xml");
        return connection.respond(request, answer.status, headers, toBytes(answer.page));
    }
    if (answer.body.empty()) return connection.respond(request, answer.status, headers);
    headers.add("Content-Type", "application/json");
    connection.respond(request, answer.status, headers, toBytes(json::write(answer.body)));
}

}  // namespace

AccountServer::AccountServer(const AccountAuthority& authority, Options options)
    : options_(std::move(options)),
      service_(std::make_shared<AccountService>(Device::current(), authority)),
      queue_(SFMainQueue()),
      signInQueue_(queue_->program.makeQueue("sign-in")),
      script_(Device::current().folder),
      server_({.port = options_.port, .interface = options_.interface, .identity = authority.server},
              {.opened = lifetime_.guard([this](const Connection& connection) {
                  connection->request = lifetime_.guard(
                      [this, weak = std::weak_ptr(connection)](const auto& request) { read(weak.lock(), request); });
                  connection->schedule();
              })}) {}

void AccountServer::read(const Connection& connection, const HttpServerConnection::Request& request) {
    if (request->headers.expectsContinue()) connection->respond(request, httpStatus::proceed);
    request->readBody(requestSizeMax, queue_,
                      lifetime_.guard([=, this](const Result<Bytes>& body) { serve(connection, request, body); }));
}

void AccountServer::serve(const Connection& connection, const HttpServerConnection::Request& request,
                          const Result<Bytes>& body) {
    const auto fields = body ? json::readDictionary(asText(*body)) : body.error();
    if (!fields || request->method != "POST") return respond(*connection, request, {httpStatus::badRequest});

    const AccountRequest asked{split(request->path(), '/').back(), request->headers, *fields};
    const ScriptedAnswer scripted = script_.take(asked.name).value_or(ScriptedAnswer());
    auto finish = lifetime_.guard([=, this](AccountAnswer answer) {
        layOver(answer.body, scripted.fields);
        if (options_.heard) options_.heard(asked, answer.status);
        queue_->after(std::chrono::milliseconds(scripted.waitMilliseconds),
                      [connection, request, answer] { respond(*connection, request, answer); });
    });
    if (scripted.status != httpStatus::ok) return finish(AccountAnswer{scripted.status});
    if (asked.name != "signIn") return finish(service_->answer(asked));
    signInQueue_->async([service = service_, queue = queue_, asked, from = connection->remote.host,
                         finish = std::move(finish)]() mutable {
        queue->async(std::bind_front(std::move(finish), service->answerSignIn(asked, from)));
    });
}
