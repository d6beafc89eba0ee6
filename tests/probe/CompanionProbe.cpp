#include "tests/probe/CompanionProbe.h"

#include <fcntl.h>

#include <cstdio>

#include "platform/launch/Options.h"
#include "platform/queues/Program.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "vuvidir/SFCompanionServiceManager.h"

namespace {

// Sends a file, and writes what comes to another. With `closesAfter` it closes once it has sent all and received so
// many bytes.
struct CompanionProbe {
    static constexpr std::size_t blockSize = 1 << 20;

    static void say(const std::string& line) {
        std::puts(line.c_str());
        std::fflush(stdout);
    }
    static void end(const Error& error) {
        say(error ? error.description() : "done");
        Program::current().exit(error ? 1 : 0);
    }

    void use(SFCompanionServiceManager::StreamRef opened) {
        say("open");
        stream = std::move(opened);
        stream->closed = end;
        stream->received = [this](const Bytes& data, Task taken) {
            *writeAll(output.get(), data);
            receivedSize += data.size();
            SFMainQueue()->after(readingPause, std::move(taken));
            closeIfThrough();
        };
        sendMore();
    }

    void sendMore() {
        Bytes block(blockSize);
        const ssize_t size = read(input.get(), block.data(), block.size());
        hasSentAll = size <= 0;
        if (hasSentAll) return closeIfThrough();
        stream->write(ByteView(block).first(size), [this](const Error& error) {
            if (!error) sendMore();
        });
    }

    void closeIfThrough() {
        if (hasSentAll && closesAfter && receivedSize >= *closesAfter) stream->close();
    }

    SFCompanionServiceManager manager;
    SFCompanionServiceManager::StreamRef stream;
    std::shared_ptr<kondu::Connection> connection;
    Descriptor input, output;
    std::optional<std::size_t> closesAfter;
    Duration readingPause{};
    std::size_t receivedSize = 0;
    bool hasSentAll = false;
};

}  // namespace

bool runCompanionProbe(const Arguments& given) {
    if (given[0] != "companion" && given[0] != "offer-stream" && given[0] != "open-stream") return false;
    Arguments arguments = given;
    CompanionProbe& probe = *Program::current().shared<CompanionProbe>();
    probe.input = *openFile(takeOption(arguments, "--send").value_or("/dev/null"), O_RDONLY);
    probe.output = *openFile(takeOption(arguments, "--save").value_or("/dev/null"), O_WRONLY | O_CREAT | O_TRUNC);
    probe.closesAfter = parseNumber<std::size_t>(takeOption(arguments, "--close-after").value_or(""));
    probe.readingPause = 1ms * parseNumber<int>(takeOption(arguments, "--pause").value_or("")).value_or(0);
    if (arguments.size() != 2) return false;

    if (arguments[0] == "offer-stream") {
        probe.manager.offerService(
            arguments[1], [&](auto stream) { probe.use(std::move(stream)); },
            [&](const Result<Dictionary>& ticket) {
                ticket ? probe.say(json::write(*ticket)) : probe.end(ticket.error());
            });
    } else if (arguments[0] == "open-stream") {
        probe.manager.openStream(json::readDictionary(arguments[1]).valueOr({}),
                                 [&](const auto& stream) { stream ? probe.use(*stream) : probe.end(stream.error()); });
    } else {
        if (arguments[1] != "sign-in" && arguments[1] != "sign-out") return false;
        probe.connection = kondu::Connection::toService(std::string(kSFCompanionServiceName), SFMainQueue());
        const auto endpoint = probe.connection->remote<SFCompanionProtocol>();
        arguments[1] == "sign-in" ? endpoint->velmarAccountSignedIn(probe.end)
                                  : endpoint->velmarAccountSignedOut(probe.end);
    }
    return true;
}
