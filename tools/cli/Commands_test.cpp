/*
 * Checks command lookup, help, advice, alignment and option parsing against one small table for a
 * tool called bell. The tests compare exact texts, so a change of wording shows up here. One of
 * them sets QUOLM_DEVICE for the whole process and leaves its last value in place.
 */
#include "tools/cli/Commands.h"

#include <gmock/gmock.h>

namespace {

struct Row {
    std::string_view name, arguments, summary;
};
// "ring" is a command and also the first word of "ring list", so lookup has to prefer the longer
// name. "tower" alone is no command, only the start of two.
constexpr Row rows[] = {
    {"ring", "BELL", "Rings"}, {"ring list", "", "Lists"}, {"tower build", "", "Builds"}, {"tower sell", "", "Sells"}};
const cli::Tool tool("bell", "Rings bells.", rows);

TEST(Commands, AreFoundOrExplained) {
    const std::pair<Arguments, std::string> cases[] = {
        {{"ring", "big"}, "ring with 1"},
        {{"ring", "list"}, "ring list with 0"},
        {{"rnig"}, "there is no command rnig. Did you mean ring?"},
        {{"hepl"}, "there is no command hepl. Did you mean help?"},
        {{"sound"}, "there is no command sound. \"bell help\" lists the commands."},
        {{"tower", "big"}, "tower goes on with one of: build, sell."},
        {{}, "a command is missing. \"bell help\" lists the commands."},
    };
    for (const auto& [given, want] : cases) {
        // takeCommand() removes the words it recognises, so each case needs its own copy. The
        // count afterwards tells which row won: had "ring" taken {"ring", "list"}, one word would
        // be left, not none.
        Arguments arguments = given;
        const auto row = tool.takeCommand(arguments);
        EXPECT_EQ(row ? std::string(rows[*row].name) + " with " + std::to_string(arguments.size()) : row.error().text,
                  want);
    }
}

TEST(Commands, HaveHelpForAllOrForATopic) {
    for (const char* word : {"help", "-h", "--help"})
        EXPECT_THAT(*tool.help({word}), testing::StartsWith("Rings bells.\n\n  bell ring BELL\n      Rings\n"));
    EXPECT_EQ(tool.help({"tower", "sell", "-h"}), "  bell tower sell\n      Sells");
    EXPECT_EQ(tool.help({"help", "tower"}), "  bell tower build\n      Builds\n  bell tower sell\n      Sells");
    // A surplus word behind a complete command name does not spoil its help.
    EXPECT_EQ(tool.help({"help", "tower", "sell", "mine"}), tool.help({"tower", "sell", "-h"}));
    // Behind "--" even "--help" is an ordinary word, so this is no call for help.
    EXPECT_EQ(tool.help({"ring", "--", "--help"}), std::nullopt);

    Arguments unknown{"help", "rnig"};
    int status = 0;
    testing::internal::CaptureStderr();
    EXPECT_EQ(tool.takeCommandOrHelp(unknown, status), std::nullopt);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "bell: there is no command rnig. Did you mean ring?\n");
    EXPECT_EQ(status, cli::usageStatus);
}

TEST(Commands, AnAdviceNamesTheDeviceThatWasMeant) {
    // The value of QUOLM_DEVICE, the command line, and the advice expected after it. In the third
    // case both name Desk, so the advice can leave the option out.
    const std::tuple<const char*, Arguments, std::string> cases[] = {
        {"", {"--device", "Desk", "ring"}, "`device --device Desk log`"},
        {"Phone", {"--device=Kim's phone", "ring"}, "`device --device \"Kim's phone\" log`"},
        {"Desk", {"--device", "Desk", "ring"}, "`device log`"},
        {"Desk", {"ring"}, "`device log`"},
    };
    for (const auto& [usual, given, want] : cases) {
        setenv("QUOLM_DEVICE", usual, true);
        Arguments arguments = given;
        int status = 0;
        EXPECT_TRUE(tool.takeCommandOrHelp(arguments, status));
        EXPECT_EQ(cli::toType("device log"), want);
    }
}

TEST(Commands, AlignTextsOfAnyScript) {
    // "Zoë" has three characters but four bytes in UTF-8. Width 5 therefore takes two blanks,
    // where counting bytes would add only one.
    EXPECT_EQ(cli::column("Zoë", 5) + "|", "Zoë  |");
    EXPECT_EQ(cli::column("Zoë's phone", 5), "Zoë's phone");
}

TEST(Commands, TakeOptionsOnlyBeforeTwoDashes) {
    Arguments arguments{"--to=Sofa", "a", "--loud", "--by", "me", "--", "--to", "--loud", "--"};
    // Options still stand before the "--", so this is refused. The call gets a copy, and the steps
    // below still find them all.
    EXPECT_FALSE(cli::operands(arguments));
    EXPECT_EQ(takeOption(arguments, "--to"), "Sofa");
    EXPECT_EQ(takeOption(arguments, "--to"), std::nullopt);
    EXPECT_EQ(takeOption(arguments, "--by"), "me");
    EXPECT_TRUE(takeFlag(arguments, "--loud"));
    // Only the first "--" is dropped. The last one is an operand like the words before it.
    EXPECT_EQ(*cli::operands(arguments), (Arguments{"a", "--to", "--loud", "--"}));
}

}  // namespace
