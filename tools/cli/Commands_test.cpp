#include "tools/cli/Commands.h"

#include <gmock/gmock.h>

#include "tools/cli/Rows.h"

namespace {

struct Row {
    std::string_view name, arguments, summary;
};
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
    EXPECT_EQ(tool.help({"help", "tower", "sell", "mine"}), tool.help({"tower", "sell", "-h"}));
    EXPECT_EQ(tool.help({"ring", "--", "--help"}), std::nullopt);

    Arguments unknown{"help", "rnig"};
    int status = 0;
    testing::internal::CaptureStderr();
    EXPECT_EQ(tool.takeCommandOrHelp(unknown, status), std::nullopt);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "bell: there is no command rnig. Did you mean ring?\n");
    EXPECT_EQ(status, cli::usageStatus);
}

TEST(Commands, AlignTextsOfAnyScript) {
    EXPECT_EQ(cli::column("Zoë", 5) + "|", "Zoë  |");
    EXPECT_EQ(cli::column("Zoë's phone", 5), "Zoë's phone");
}

TEST(Commands, TakeOptionsOnlyBeforeTwoDashes) {
    Arguments arguments{"--to=Sofa", "a", "--loud", "--by", "me", "--", "--to", "--loud", "--"};
    EXPECT_FALSE(cli::operands(arguments));
    EXPECT_EQ(takeOption(arguments, "--to"), "Sofa");
    EXPECT_EQ(takeOption(arguments, "--to"), std::nullopt);
    EXPECT_EQ(takeOption(arguments, "--by"), "me");
    EXPECT_TRUE(takeFlag(arguments, "--loud"));
    EXPECT_EQ(*cli::operands(arguments), (Arguments{"a", "--to", "--loud", "--"}));
}

TEST(Commands, FollowLinksOnlyWhereNoStrangerHasPutThem) {
    const TemporaryFolder folder;
    const Path disk = canonical(folder.path()) / "disk", home = folder.path() / "home", trip = disk / "docs/trip";
    create_directories(trip / "day1");
    for (const Path& file : {disk / "key", trip / "day1/a.jpg"}) ASSERT_TRUE(replaceFile(file, {}));
    const std::pair<Path, const char*> links[] = {
        {home, "disk"},          {disk / "Documents", "docs"},       {trip / "best.jpg", "day1/a.jpg"},
        {trip / "day2", "day1"}, {trip / "guests.txt", "../../key"}, {trip / "day3", "../.."},
    };
    for (const auto& [link, target] : links) create_symlink(target, link);
    const char* const usualHome = std::getenv("HOME");
    setenv("HOME", home.c_str(), true);
    const std::pair<const char*, const char*> cases[] = {
        {"key", "key"},
        {"Documents/trip/best.jpg", "docs/trip/day1/a.jpg"},
        {"Documents/trip/day2/a.jpg", "docs/trip/day1/a.jpg"},
        {"Documents/trip/../../key", "key"},
        {"Documents/trip/guests.txt", ""},
        {"Documents/trip/day3/key", ""},
        {"Documents/trip/day3/", ""},
    };
    for (const auto& [named, real] : cases) {
        const Result<Path> found = cli::realPath(home / named);
        EXPECT_EQ(found ? *found : Path(), *real ? disk / real : Path()) << named << ": " << found.error().text;
    }
    usualHome ? setenv("HOME", usualHome, true) : unsetenv("HOME");
}

TEST(Commands, ShowNothingThatAShellObeysWhenItIsPasted) {
    EXPECT_EQ(cli::plainName("Kim's trip, (2)"), "Kim's trip, (2)");
    EXPECT_EQ(cli::plainName("Tom & Kim!#"), "Tom _ Kim_#");
    for (const std::string typed : {"Tom & Kim!", "tom _ kim_"}) EXPECT_TRUE(cli::isCalled("Tom & Kim!", typed));
    EXPECT_EQ(cli::plainName("a$(id)`id`\";id"), "a_(id)_id___id");
    for (const std::string text : {"", "Kim's trip", "Summer$(id)", "a`id`'$x", "\";id;\"", "a&id"}) {
        FILE* shell = popen(("printf %s " + cli::shellWord(text)).c_str(), "r");
        char heard[100] = {};
        EXPECT_EQ(std::fread(heard, 1, sizeof heard, shell), text.size());
        pclose(shell);
        EXPECT_EQ(heard, text);
    }
    const std::pair<std::string_view, std::string_view> names[] = {
        {"Sofa", "Sofa"},
        {"Hall Pictures #1", "'Hall Pictures #1'"},
        {"Sofa\u202E~", "'Sofa ~'"},
        {"~root", "'~root'"},
        {"Kim's buds", "\"Kim's buds\""},
        {"$(id)", "'_(id)'"},
        {"5204A6A2-9F3D-4724-9B83-96DCDDEA5218", "'(like a GUID)'"},
    };
    for (const auto& [name, shown] : names) EXPECT_EQ(cli::shellName(name), shown);
    const std::string path = cli::shellWord("\u00E9" + std::string(60, 'a') + "'$(echo${IFS}run>&2)'x");
    for (std::size_t columns = 60; columns < 80; ++columns) {
        FILE* shell = popen(("exec bash 2>&1 <<'END'\n: " + inRows(path, columns) + "\nEND").c_str(), "r");
        char heard[1000] = {};
        std::fread(heard, 1, sizeof heard - 1, shell);
        pclose(shell);
        EXPECT_EQ(("\n" + std::string(heard)).find("\nrun"), std::string::npos) << heard;
    }
}

}  // namespace
