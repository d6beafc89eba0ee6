#include "tools/cli/Terminal.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"
#include "tools/cli/Rows.h"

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

TEST(Rows, WhatWrapsIsMarkedWhateverFillsTheRowBefore) {
    const struct {
        std::string_view line, rows;
    } cases[] = {
        {"01234567\n0123456789", "01234567\n0123456789"},
        {"eve: hi   bob: lie", "eve: hi  \n  | bob:\n  | lie"},
        {"see /a/path/to/copy\nand", "see /a/path/to/copy\nand"},
        {"eve: 56789bob: lie", "eve:\n  | 56789b\n  |ob: lie"},
        {"\u00E40123456789bob:lie", "\u00E401234567\n  |89bob:l\n  |ie"},
        {"\u5B57\u5B57\u5B57\u5B57\u5B57bob", "\u5B57\u5B57\u5B57\u5B57\u5B57\n  |bob"},
    };
    for (const auto& c : cases) EXPECT_EQ(inRows(c.line, 10), c.rows);
}

}  // namespace
