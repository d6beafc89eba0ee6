#include "tools/cli/Terminal.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

// Somebody types, and is always a moment late.
class TypedTerminal final : public Terminal {
public:
    void type(std::string line) { std::exchange(reader_, nullptr)(std::move(line)); }
    bool showsStatus() const override { return false; }

private:
    void write(std::string_view) override {}
    void writeError(std::string_view) override {}
    bool inputIsTyped() const override { return true; }
    void dropTypedInput() override {}
    void readLine(Answer done) override { reader_ = std::move(done); }

    Answer reader_;
};

TEST(Terminal, AnAnswerToAQuestionThatHasJustGoneAnswersNoOther) {
    TestWorld world;
    TestDevice& device = world.addDevice("Phone");
    TypedTerminal terminal;
    std::string answers;
    device.run([&] {
        terminal.askYesOrNo("A friend's file?", [&](std::optional<bool>) { answers += "friend "; });
        terminal.withdrawQuestion();
        terminal.askYesOrNo("A stranger's file?", [&](std::optional<bool> yes) { answers += *yes ? "yes" : "no"; });
    });
    world.advance(500ms);
    device.run([&] { terminal.type("y"); });
    EXPECT_EQ(answers, "");
    world.advance(600ms);
    device.run([&] { terminal.type("n"); });
    EXPECT_EQ(answers, "no");
}

}  // namespace
