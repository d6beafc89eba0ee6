/*
 * Joins two programs by an in-memory network on one virtual engine and records what the server
 * side is told. serve() starts the server in `there`, and adopt() hooks up each connection it
 * opens: events become lines in `told`, and requests are kept by path for respond() and bodyOf()
 * to find. These two and serve() run the engine until it is idle, so their effects can be checked
 * as soon as they return.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>

#include "platform/crypto/CertificateAuthority.h"
#include "platform/http/HttpServer.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"

// For the tests of both ends: a program on the host "there" with a server that writes down what it is told, and a
// program on the host "here".
struct HttpTestWorld : testing::Test {
    using Lines = std::vector<std::string>;
    static constexpr std::uint16_t port = 8770;

    HttpTestWorld() {
        here.publish<Network>(network.host("here"));
        there.publish<Network>(network.host("there"));
    }

    void run(Program& program, const Task& task) {
        program.mainQueue->sync(task);
        engine.runUntilIdle();
    }

    // Given options replace the default as a whole, so a test that sets others has to name the
    // port again if it wants this one. A server still held in `server` is destroyed.
    void serve(HttpServerOptions options = {.port = port}) {
        run(there, [&] {
            server = std::make_unique<HttpServer>(
                options,
                HttpServerEvents{
                    .opened = [this](auto opened) { adopt(opened); },
                    .closed = [this](auto) { told.push_back("closed"); },
                    .error = [this](Error error) { told.push_back(error.domain + " " + std::to_string(error.code)); },
                    .invalidated = [this] { told.push_back("server invalidated"); }});
        });
    }

    void adopt(const std::shared_ptr<HttpServerConnection>& opened) {
        const auto noting = [this](std::string what) {
            return [this, what](auto request, int status) {
                told.push_back(what + " " + request->path() + " " + std::to_string(status));
            };
        };
        connection = opened;
        // A later request to the same path takes the earlier one's place in `requests`.
        connection->request = [this](auto request) {
            told.push_back("request " + request->path());
            requests[request->path()] = request;
        };
        connection->sent = noting("sent");
        connection->failed = noting("failed");
        connection->error = [this](Error error) { told.push_back(error.domain + " " + std::to_string(error.code)); };
        connection->setRequestBufferSize(BoundPair::usualCapacity);
        // Last, because reading starts here and the callbacks and the buffer size have to be in
        // place by then.
        if (schedules) connection->schedule();
    }

    void respond(const std::string& path, int status, std::string_view body = {}, HttpHeaders headers = {}) {
        run(there, [&] { connection->respond(requests.at(path), status, headers, toBytes(body)); });
    }

    // The whole body, or the code of the error that ends it.
    std::string bodyOf(const std::string& path, std::size_t sizeMax = 64 << 20) {
        // Shared with the callback, which may outlive this call: a body that has not ended gives
        // "unfinished".
        const auto text = std::make_shared<std::string>("unfinished");
        requests.at(path)->readBody(sizeMax, there.mainQueue, [text](Result<Bytes> body) {
            *text = body ? std::string(asText(*body)) : "error " + std::to_string(body.error().code);
        });
        engine.runUntilIdle();
        return *text;
    }

    Lines takeTold() { return std::exchange(told, {}); }

    // Declared first, so that it outlasts the network, the device and the programs.
    VirtualEngine engine;
    MemoryNetwork network{engine};
    Device device{engine, {}};
    Program here{device, "here"}, there{device, "there"};
    std::unique_ptr<HttpServer> server;
    std::shared_ptr<HttpServerConnection> connection;  // the newest
    std::map<std::string, HttpServerConnection::Request> requests;
    Lines told;
    bool schedules = true;
};
