/*
 * Checks which item URLs a transfer offers to open, how it reads a JSON description, and that
 * localized formats insert arguments as they are.
 */
#include "vuvidir/SFFlicketTransfer.h"

#include <gtest/gtest.h>

#include "vuvidir/Localized.h"
#include "vuvidir/OperationKeys.h"

using Texts = std::vector<std::string>;

TEST(SFFlicketTransfer, ASenderCannotNameAFileOfThisDevice) {
    Array items{"file:///home/ann/diary", "https://example.com", "FILE://localhost/etc/passwd", "/home/ann/diary"};
    SFFlicketTransfer transfer("t", {{kSFOperationItemsKey, items}});
    EXPECT_EQ(transfer.urlsToOpen(), Texts{"https://example.com"});

    // The update repeats the four old items, and the three that name local files still stay out,
    // though the new file URL gets in. The empty update takes nothing away.
    items.push_back("file:///received/a.txt");
    transfer.updateWithInformation({{kSFOperationItemsKey, items}});
    transfer.updateWithInformation({});
    EXPECT_EQ(transfer.urlsToOpen(), (Texts{"https://example.com", "file:///received/a.txt"}));
}

TEST(SFFlicketTransfer, ADescriptionInJsonIsTheAdvancedOne) {
    SFFlicketTransfer transfer("t",
                               {{kSFOperationItemsDescriptionKey, R"({"SFFlicketActivitySubjectMain":"Trip","n":2})"}});
    const auto copy = SFFlicketTransfer::decode(transfer.encode()).value();
    EXPECT_EQ(copy.metaData.itemsDescription(), "Trip");
    EXPECT_EQ(copy.metaData.itemsDescriptionAdvanced().value().get("n", 0), 2);

    // Valid JSON, but an array and no object, so it stands as plain text and the earlier advanced
    // description goes.
    transfer.updateWithInformation({{kSFOperationItemsDescriptionKey, "[1]"}});
    EXPECT_EQ(transfer.metaData.itemsDescription(), "[1]");
    EXPECT_FALSE(transfer.metaData.itemsDescriptionAdvanced());
}

TEST(Localized, ArgumentsAreNeverFormats) {
    EXPECT_EQ(SFLocalizedFormat("%2$@ from %1$@", {"%2$@%n", "%@"}), "%@ from %2$@%n");
    EXPECT_EQ(SFLocalizedFormat("%@, %@: 100%%", {"a", "b"}), "a, b: 100%");
    // There is no argument 3 or 0, so both give nothing; a lone % at the end stays.
    EXPECT_EQ(SFLocalizedFormat("%3$@%0$@|%", {"a"}), "|%");
}
