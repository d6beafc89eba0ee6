#include <algorithm>
#include <cstdio>
#include <ctime>

#include "platform/plugins/LinguisticDataSource.h"

namespace {

constexpr std::int64_t batchSizeMax = 1000;
constexpr std::uint64_t fromMeFlag = 0x4;
constexpr std::time_t referenceSince1970 = 978307200;

class MessagesDataSourceMessage final : public LinguisticDataSourceMessage {
public:
    using LinguisticDataSourceMessage::LinguisticDataSourceMessage;

    std::string description() const override {
        const std::time_t time = referenceSince1970 + static_cast<std::time_t>(dateSent);
        std::tm utc{};
        char date[32] = "", front[64], back[32];
        if (gmtime_r(&time, &utc)) std::strftime(date, sizeof date, "%FT%TZ", &utc);
        std::snprintf(front, sizeof front, "<%s,%p,", date, static_cast<const void*>(&body));
        std::snprintf(back, sizeof back, ",%d,%d)>", fromMe, static_cast<std::int32_t>(rowID));
        return front + recipient + back;
    }
};

// Walks once through the message store, a range of rows at each call.
class MessagesTextInputModelDataSource final : public LinguisticDataSource {
public:
    explicit MessagesTextInputModelDataSource(LentMessageStore& store) : store_(store) {}

    void reset() override { currentMaxRow_ = 0; }
    std::uint64_t nextRowID() const override { return currentMaxRow_; }
    void setNextRowID(std::uint64_t row) override { currentMaxRow_ = std::min<std::uint64_t>(row, INT64_MAX); }
    std::uint64_t lastDatabaseRowID() override { return store_.greatestRow().value_or(0); }

    Batch nextOutgoingMessageBatch() override {
        const auto lastRow = static_cast<std::int64_t>(lastDatabaseRowID());
        if (lastRow <= currentMaxRow_) return {};
        const std::int64_t end = currentMaxRow_ + std::min(lastRow - currentMaxRow_, batchSizeMax);
        const auto records = store_.messagesBetweenRows(currentMaxRow_, end);
        if (!records) return {};  // the next call asks for the same rows

        Batch batch;
        for (const LentMessageStore::Record& record : *records) {
            if (record.itemType != 0 || record.text.empty() || record.handleID.empty() || record.date <= 0) continue;
            batch.push_back(std::make_unique<MessagesDataSourceMessage>(static_cast<double>(record.date) / 1e9,
                                                                        record.handleID, record.text));
            batch.back()->fromMe = (record.flags & fromMeFlag) != 0;
            batch.back()->rowID = record.rowID;
        }
        currentMaxRow_ = end;
        return batch;
    }

private:
    LentMessageStore& store_;
    std::int64_t currentMaxRow_ = 0;  // the next batch begins after this row
};

}  // namespace

extern "C" LinguisticDataSource* makeLinguisticDataSource(LentMessageStore& store) {
    return new MessagesTextInputModelDataSource(store);
}
