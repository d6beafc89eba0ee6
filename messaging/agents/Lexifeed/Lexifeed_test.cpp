#include <gmock/gmock.h>

#include "platform/plugins/LinguisticDataSource.h"

extern "C" LinguisticDataSource::Maker makeLinguisticDataSource;

namespace {

struct Lexifeed : testing::Test, LentMessageStore {
    using Ranges = std::vector<std::pair<std::int64_t, std::int64_t>>;

    std::optional<std::int64_t> greatestRow() override { return records.back().rowID; }
    std::optional<std::vector<Record>> messagesBetweenRows(std::int64_t first, std::int64_t last) override {
        asked.emplace_back(first, last);
        std::vector<Record> found = records;
        std::erase_if(found, [&](const Record& record) { return record.rowID <= first || record.rowID > last; });
        return isReadable ? std::optional(found) : std::nullopt;
    }

    std::vector<Record> records{{1, 1, 5, 0, "a new name", "bob"}, {0, 2, 5, 0, "", "bob"},
                                {0, 3, 5, 4, "to a group", ""},    {0, 4, 0, 0, "no date", "bob"},
                                {0, 2001, 5, 1, "theirs", "bob"},  {0, 2500, 60'000'000'000, 5, "mine", "bob"}};
    Ranges asked;
    bool isReadable = true;
    const std::unique_ptr<LinguisticDataSource> source{makeLinguisticDataSource(*this)};
};

TEST_F(Lexifeed, WalksThroughTheRowsOnceAndKeepsWhatHasTextHandleAndDate) {
    EXPECT_TRUE(source->nextOutgoingMessageBatch().empty());
    EXPECT_TRUE(source->nextOutgoingMessageBatch().empty());
    const LinguisticDataSource::Batch batch = source->nextOutgoingMessageBatch();
    ASSERT_EQ(batch.size(), 2u);
    EXPECT_EQ(batch[0]->body, "theirs");
    EXPECT_FALSE(batch[0]->fromMe);
    EXPECT_THAT(batch[1]->description(), testing::MatchesRegex(R"(<2001-01-01T00:01:00Z,0x[0-9a-f]+,bob,1,2500\)>)"));
    EXPECT_TRUE(source->nextOutgoingMessageBatch().empty());
    EXPECT_EQ(asked, (Ranges{{0, 1000}, {1000, 2000}, {2000, 2500}}));

    source->reset();
    EXPECT_EQ(source->nextRowID(), 0u);
}

TEST_F(Lexifeed, AStoreThatCannotBeReadCostsNoRows) {
    source->setNextRowID(2000);
    isReadable = false;
    EXPECT_TRUE(source->nextOutgoingMessageBatch().empty());
    isReadable = true;
    EXPECT_EQ(source->nextOutgoingMessageBatch().size(), 2u);
}

}  // namespace
