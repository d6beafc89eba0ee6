#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include "platform/ether/Line.h"
#include "platform/ether/ProcessEther.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"

namespace {

using ether::Message;

class NeighbourhoodProcess : public testing::Test {
protected:
    ~NeighbourhoodProcess() override { leave(); }

    // Two radios of different devices connect; answers what the scanning one hears.
    Bytes meet() {
        Bytes heard;
        const Semaphore hasHeard(engine);
        program.mainQueue->sync([&] {
            const auto received = [&](Message, const Bytes& content) {
                heard = content;
                hasHeard.signal();
            };
            for (const Message message : {Message::advertise, Message::scan}) {
                auto stream = *ProcessEther(folder, ETHERD).connect();
                lines.push_back(std::make_unique<ether::Line>(std::move(stream), program.mainQueue, received, [] {}));
                lines.back()->send(Message::hello, Bytes{static_cast<std::uint8_t>(message)});
                lines.back()->send(message, Bytes{42});
            }
        });
        EXPECT_TRUE(hasHeard.wait(60s));
        return heard;
    }

    void leave() {
        program.mainQueue->sync([this] { lines.clear(); });
    }

    // The process that was started for this test's folder.
    pid_t findProcess() const {
        for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
            const Bytes commandLine = readFile(entry.path() / "cmdline").valueOr({});
            if (asText(commandLine).ends_with(folder.native() + '\0')) return std::stoi(entry.path().filename());
        }
        return 0;
    }

    bool endsAfter(const std::function<void(pid_t)>& cause) const {
        const pid_t number = findProcess();
        const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, number, 0)));
        if (!process) return false;
        cause(number);
        pollfd ended{process.get(), POLLIN, 0};
        return poll(&ended, 1, 60'000) == 1;
    }

    const TemporaryFolder temporary;
    const Path folder = temporary.path() / std::string(120, 'x');  // longer than a socket's address
    ThreadEngine engine;
    Device device{engine, {}};
    Program program{device, "radios"};
    std::vector<std::unique_ptr<ether::Line>> lines;
};

TEST_F(NeighbourhoodProcess, StartsOnDemandAlsoAfterACrashAndEndsWhenUnused) {
    const Bytes expected{static_cast<std::uint8_t>(-45), 42};
    EXPECT_EQ(meet(), expected);
    ASSERT_TRUE(endsAfter([](pid_t process) { kill(process, SIGKILL); }));

    EXPECT_EQ(meet(), expected);
    ASSERT_TRUE(endsAfter([this](pid_t) { leave(); }));
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

TEST_F(NeighbourhoodProcess, IsNotMetInAFolderThatOthersCanWriteOrWithoutItsProgram) {
    program.mainQueue->sync([this] {
        EXPECT_EQ(ProcessEther(folder, folder / "missing").connect().error().code, posix::noSuchFile);
        chmod(folder.c_str(), 0777);
        EXPECT_EQ(ProcessEther(folder, ETHERD).connect().error().code, posix::accessDenied);
    });
}

}  // namespace
