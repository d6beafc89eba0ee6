#include <cstdio>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"
#include "tests/http-peer/PeerClient.h"
#include "tests/http-peer/PeerServer.h"

constexpr const char* usage = R"(Either end of our HTTP, for trying it against other programs.

http-peer serve [--port=N] [--identity=PEM] [--file=PATH]
    Answers with the size of the body and the names in the client's chain. The pieces of a path choose more:
    /--status=N   /--delay=MILLISECONDS   /--refuse (do not read the body)   /--save (any size, into --file)

http-peer send [--identity=PEM] [--anchor=PEM] [--pipeline] [--expect] [--put] [--timeout=SECONDS] (URL BODY)...
    A BODY is a text, or @PATH to stream a file. Without an anchor any server will do.
)";

int main(int argc, char** argv) {
    const std::string command = argc > 1 ? argv[1] : "";
    if (command != "serve" && command != "send") {
        std::fputs(usage, stderr);
        return 2;
    }
    const PeerOptions options({argv + 2, argv + argc});

    ThreadEngine engine;
    Device device(engine, {});
    Program program(device, "http-peer", std::_Exit);
    program.mainQueue->async([&] {
        const Result<void> started = command == "serve" ? startPeerServer(options) : startPeerClient(options);
        if (started) return;
        std::fprintf(stderr, "http-peer: %s\n", started.error().text.c_str());
        program.exit(2);
    });
    engine.lendThread();
}
