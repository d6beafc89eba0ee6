/*
 * Tests the neighbourhood process from outside. The fixture reaches it through ProcessEther in a
 * temporary folder and finds it in /proc, to kill it, to limit its descriptors or to wait for its
 * end. Streams are opened and dropped on the program's main queue, while the test's own thread
 * waits. The last test needs no process: it measures the largest answer of the directory against
 * the size of a frame.
 */
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <sstream>

#include "etherd/Directory.h"
#include "platform/ether/DirectoryMessages.h"
#include "platform/ether/FrameStream.h"
#include "platform/ether/LineMessages.h"
#include "platform/ether/ProcessEther.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/values/Binary.h"

namespace {

using Names = std::vector<std::string>;

class NeighbourhoodProcess : public testing::Test {
protected:
    // The line is dropped on the queue that it uses, while the program and the engine are still
    // there.
    ~NeighbourhoodProcess() override { leave(); }

    // Answers the names of the devices that the directory lists, after this one has come.
    Names enter(const std::string& name) {
        Names names;
        const Semaphore answered(engine);
        program.mainQueue->sync([&] {
            const auto received = [&](const ether::Frame& frame) {
                const auto answer = frame.as<ether::directory::Answer>();
                if (!answer) return;
                for (const ether::Resident& resident : answer->layout.residents) names.push_back(resident.info.name);
                answered.signal();
            };
            line = ether::FrameStream::open(*ProcessEther(folder, ETHERD).connect(), program.mainQueue, received,
                                            [](const Error&) {});
            line->send(ether::Frame::of(ether::ServiceID::line, 0, ether::Hello{ether::protocolVersion, {name, name}}));
            line->send(ether::Frame::of(ether::ServiceID::directory, 1, ether::directory::List{}));
        });
        EXPECT_TRUE(answered.wait(60s));
        return names;
    }

    void leave() {
        program.mainQueue->sync([this] { line.reset(); });
    }

    // The process that was started for this test's folder.
    pid_t findProcess() const {
        // Each argument in cmdline ends with a zero byte, so the match with that byte included
        // holds only when the folder ends the last argument. A file that cannot be read counts as
        // empty and matches nothing. The answer is 0 when no process fits.
        for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
            const Bytes commandLine = readFile(entry.path() / "cmdline").valueOr({});
            if (asText(commandLine).ends_with(folder.native() + '\0')) return std::stoi(entry.path().filename());
        }
        return 0;
    }

    bool endsAfter(const std::function<void(pid_t)>& cause) const {
        const pid_t number = findProcess();
        // Opened before the cause, so that the end cannot be missed, nor the number pass to
        // another process meanwhile. A pidfd becomes readable when its process ends; poll answers
        // 0 if that takes more than a minute, and the result is false.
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
    Program program{device, "visitor"};
    std::shared_ptr<ether::FrameStream> line;
};

TEST_F(NeighbourhoodProcess, StartsOnDemandAlsoAfterACrashAndEndsWhenUnused) {
    EXPECT_EQ(enter("desk"), Names{"desk"});
    ASSERT_TRUE(endsAfter([](pid_t process) { kill(process, SIGKILL); }));

    // The desk has no line to the new process, so its name can only come from what the killed one
    // had stored.
    EXPECT_EQ(enter("sofa"), (Names{"desk", "sofa"}));
    // Dropping the only line leaves the process unused, and on its way out it removes the socket.
    ASSERT_TRUE(endsAfter([this](pid_t) { leave(); }));
    EXPECT_FALSE(exists(folder / "socket"));
}

TEST_F(NeighbourhoodProcess, RestsWhileItIsOutOfDescriptorsAndThenGoesOn) {
    enter("desk");
    const pid_t process = findProcess();
    const auto ticks = [&] {
        std::istringstream fields(std::string(asText(*readFile("/proc/" + std::to_string(process) + "/stat"))));
        std::string field;
        // Skips 13 fields, so that the next two are the 14th and 15th, the user and system time in
        // clock ticks. Fields are split at white space, which works only while the program's name
        // has none.
        for (int number = 1; number < 14; ++number) fields >> field;
        int user = 0, system = 0;
        fields >> user >> system;
        return user + system;
    };
    rlimit usual;

    ASSERT_EQ(prlimit(process, RLIMIT_NOFILE, nullptr, &usual), 0);
    // The soft limit lies below what the process has open already, so each accept fails. The hard
    // limit stays as it was, since raising it again would take privileges.
    const rlimit none{1, usual.rlim_max};
    ASSERT_EQ(prlimit(process, RLIMIT_NOFILE, &none, nullptr), 0);
    const int before = ticks();
    std::unique_ptr<Stream> waiting;
    // Connecting works even so, because the kernel keeps the connection in the backlog until it is
    // accepted.
    program.mainQueue->sync([&] { waiting = *ProcessEther(folder, ETHERD).connect(); });
    (void)Semaphore(engine).wait(1s);
    // With 100 ticks a second, fewer than 25 may pass during the second of waiting; a loop without
    // a pause would use up nearly all 100.
    EXPECT_LT(ticks() - before, sysconf(_SC_CLK_TCK) / 4);
    ASSERT_EQ(prlimit(process, RLIMIT_NOFILE, &usual, nullptr), 0);
    program.mainQueue->sync([&] { waiting.reset(); });
    EXPECT_EQ(enter("sofa"), (Names{"desk", "sofa"}));
}

TEST_F(NeighbourhoodProcess, IsNotMetInAFolderThatOthersCanWriteOrWithoutItsProgram) {
    program.mainQueue->sync([this] {
        EXPECT_EQ(ProcessEther(folder, folder / "missing").connect().error().code, posix::noSuchFile);
        chmod(folder.c_str(), 0777);
        // The program exists this time, so only the folder's mode can be what is refused.
        EXPECT_EQ(ProcessEther(folder, ETHERD).connect().error().code, posix::accessDenied);
    });
}

TEST(DirectoryBounds, AFullNeighbourhoodFitsOneAnswer) {
    using etherd::Directory;
    // Every part is as large as its bound allows: the description, the number of pairings and both
    // IDs in each. Raising one of the bounds in Directory may therefore make this fail.
    const ether::DeviceID id(ether::deviceIDSizeMax, 'x');
    ether::Resident resident{{.name = std::string(Directory::descriptionSizeMax, 'x')},
                             std::vector<ether::Pairing>(Directory::pairingsMax, {id, id})};
    ether::directory::Answer answer;
    answer.layout.residents.assign(Directory::residentsMax, resident);
    EXPECT_LE(binary::extentOf(recordFields::encode(answer)).size, ether::frameSizeMax);
}

}  // namespace
