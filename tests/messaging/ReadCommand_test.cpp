/*
 * Runs the `messages read` command in a program on the phone, against messages put straight into
 * the daemon's store. Each text carries its number after a '#', and read collects those numbers
 * from the terminal's output, so a gap, a repeat or a wrong order shows in the comparison.
 */
#include "tests/messaging/OnePhone.h"
#include "tools/cli/ScriptedTerminal.h"
#include "tools/messages/Commands.h"

namespace {

struct ReadCommand : OnePhone {
    // Message 7 reads "#7" and then `size` dots. Only the message numbered `unread` lacks a time
    // of reading; the default -1 matches none.
    void storeMessages(int count, std::size_t size = 0) {
        for (int number = 0; number < count; ++number)
            store({.guid = std::to_string(number),
                   .text = "#" + std::to_string(number) + std::string(size, '.'),
                   .timeRead = number == unread ? 0 : 1});
    }

    // The numbers of the messages that `messages read` prints.
    std::vector<int> read(Arguments options = {}) {
        options.insert(options.begin(), {"read", "bob@example.com"});
        const auto terminal = std::make_shared<ScriptedTerminal>();
        phone.client(builtManifest("com.velmar.messages"), [=] {
            Program::current().publish<Terminal>(terminal);
            std::get<Task>(parseMessagesCommandLine(options))();
        });
        world.settle();
        const std::string output = terminal->takeOutput();
        std::vector<int> numbers;
        // atoi stops at the first character that is no digit, so "#12..." gives 12 and the padding
        // does no harm.
        for (std::size_t mark = output.find('#'); mark != output.npos; mark = output.find('#', mark + 1))
            numbers.push_back(std::atoi(&output[mark + 1]));
        return numbers;
    }

    static std::vector<int> from(int first, int end) {
        std::vector<int> numbers;
        for (int number = first; number < end; ++number) numbers.push_back(number);
        return numbers;
    }

    int unread = -1;
};

TEST_F(ReadCommand, BeginsAtTheFirstUnreadMessageHoweverFarBackItLies) {
    unread = 7;
    storeMessages(200);
    // Asking for the last 3 would give 197 to 199, but message 7 is unread and the output starts
    // there. By the second call it counts as read, so the option alone decides.
    EXPECT_EQ(read({"--last", "3"}), from(7, 200));
    EXPECT_EQ(read({"--last", "3"}), from(197, 200));
}

TEST_F(ReadCommand, PrintsAWholeHistoryThatFillsSeveralAnswers) {
    // 40 texts of 512 KiB each make 20 MiB.
    storeMessages(40, 1 << 19);
    EXPECT_EQ(read(), from(0, 40));
}

}  // namespace
