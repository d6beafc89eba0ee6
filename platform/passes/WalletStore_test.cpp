#include "platform/passes/WalletStore.h"

#include <gtest/gtest.h>

#include "platform/passes/WalletDecimal.h"
#include "platform/passes/WalletPassLibrary.h"
#include "platform/testing/TestWorld.h"

namespace {

using Transaction = WalletPaymentTransaction;

TEST(WalletDecimal, IsExactAndTakesOnlyPlainNumbers) {
    for (const char* text : {"", "-", ".5", "1.", "1.2.3", "1e3", "+1", "1,5", "0.00001", "1.-5", "100000000000000"})
        EXPECT_FALSE(WalletDecimal::parse(text)) << text;
    EXPECT_EQ(WalletDecimal::parse("0.1")->plus(*WalletDecimal::parse("0.2"))->text(), "0.30");
    EXPECT_EQ(WalletDecimal::parse("-0.125")->text(), "-0.125");
    EXPECT_FALSE(WalletDecimal::parse("99999999999999.9999")->plus(*WalletDecimal::parse("0.0001")));
}

TEST(WalletStore, MovesABalanceTogetherWithItsTransactionOrNotAtAll) {
    struct Case {
        Transaction transaction;
        bool stored;
        const char* balance;
    };
    const Case cases[] = {
        {{.identifier = "a", .amount = "2.5", .currencyCode = "USD"}, true, "7.50"},
        {{.identifier = "b", .status = Transaction::Status::declined, .amount = "99", .currencyCode = "USD"},
         true,
         "7.50"},
        {{.identifier = "c", .amount = "7.51", .currencyCode = "USD"}, false, "7.50"},
        {{.identifier = "d", .type = Transaction::Type::topUp, .amount = "1", .currencyCode = "USD"}, true, "8.50"},
        {{.identifier = "e", .amount = "1", .currencyCode = "EUR"}, true, "8.50"},
        {{.identifier = "f", .amount = "much", .currencyCode = "USD"}, false, "8.50"},
        {{.identifier = "g", .amount = "-1", .currencyCode = "USD"}, false, "8.50"},
        {{.identifier = "h", .type = Transaction::Type::adjustment, .amount = "-1", .currencyCode = "USD"},
         true,
         "9.50"},
    };
    TestWorld world;
    world.addDevice().run([&] {
        const WalletStore store;
        const WalletPass pass = *store.addPass("Cash", WalletPass::Kind::peer, "10");
        EXPECT_FALSE(store.addPass("More cash", WalletPass::Kind::peer));
        for (Case each : cases) {
            SCOPED_TRACE(each.transaction.identifier);
            each.transaction.passUniqueID = pass.uniqueID;
            EXPECT_EQ(bool(store.addTransaction(each.transaction)), each.stored);
            EXPECT_EQ(bool(store.transactionWithIdentifier(each.transaction.identifier)), each.stored);
            EXPECT_EQ(store.passes()->front().balance, each.balance);
        }
    });
}

TEST(WalletStore, TakesOnlyAnAnswerThatAQuestionAllows) {
    TestWorld world;
    world.addDevice().run([] {
        const WalletStore store;
        const WalletPass pass = *store.addPass("Card", WalletPass::Kind::credit);
        *store.addTransaction({.identifier = "a", .passUniqueID = pass.uniqueID, .questions = {{1, {"yes"}}}});
        EXPECT_FALSE(store.storeAnswer("b", 1, "yes"));
        EXPECT_FALSE(store.storeAnswer("a", 2, "yes"));
        EXPECT_FALSE(store.storeAnswer("a", 1, "no"));
        EXPECT_EQ(store.transactionWithIdentifier("a")->questions[0].answer, "");
        EXPECT_TRUE(store.storeAnswer("a", 1, "yes"));
        EXPECT_EQ(store.transactionWithIdentifier("a")->questions[0].answer, "yes");

        *store.removePass(pass.uniqueID);
        EXPECT_FALSE(store.transactionWithIdentifier("a"));
    });
}

TEST(WalletPassLibrary, ReachesNoFileOutsideItsFolder) {
    TestWorld world;
    world.addDevice().run([] {
        const Path outside = Device::current().libraryFolder() / "other.json";
        *makeFolders(Device::current().libraryFolder() / "Passes");
        *replaceFile(outside, asBytes(R"({"description": "Other"})"));
        EXPECT_FALSE(WalletPassLibrary().passWithUniqueID("../other"));
        EXPECT_FALSE(WalletPassLibrary().removePass({"../other"}));
        EXPECT_TRUE(exists(outside));
    });
}

}  // namespace
