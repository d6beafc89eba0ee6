#include "tools/device/KeyboardCommand.h"

#include "platform/chatter/store/KeepwellClient.h"
#include "platform/log/Log.h"
#include "platform/plugins/LinguisticDataSource.h"
#include "platform/plugins/Resources.h"
#include "platform/plugins/SharedObject.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"

namespace {

class StoreThroughKeepwell final : public LentMessageStore {
public:
    std::optional<std::int64_t> greatestRow() override { return noted(keepwell_.greatestRow()); }

    std::optional<std::vector<Record>> messagesBetweenRows(std::int64_t first, std::int64_t last) override {
        const auto items = noted(keepwell_.messagesBetweenRows(first, last));
        if (!items) return std::nullopt;
        std::vector<Record> records;
        for (const IMItem& item : *items)
            records.push_back(
                {static_cast<int>(item.itemType), item.rowID, item.time, item.flags, item.text, item.handle});
        return records;
    }

    Error failure;

private:
    template <class T>
    std::optional<T> noted(Result<T> result) {
        if (result) return *std::move(result);
        failure = result.error();
        return std::nullopt;
    }

    KeepwellClient keepwell_;
};

void printBatch(const LinguisticDataSource::Batch& batch, std::uint64_t firstRow, std::uint64_t lastRow) {
    cli::printLine(formatText("Rows %llu to %llu: %zu to learn from", firstRow, lastRow, batch.size()));
    for (const auto& message : batch)
        cli::printLine(formatText("  %llu  %s  %s %s: %s", message->rowID,
                                  Date{Date::referenceSince1970 + message->dateSent}, message->fromMe ? "to" : "from",
                                  message->recipient, message->body));
}

Result<void> learnFrom(const Path& plugin) {
    const auto make =
        TRY(TRY(SharedObject::load(plugin)).function<LinguisticDataSource::Maker>(LinguisticDataSource::makerName));
    StoreThroughKeepwell store;
    const std::unique_ptr<LinguisticDataSource> source(make(store));
    for (;;) {
        const std::uint64_t before = source->nextRowID();
        const LinguisticDataSource::Batch batch = source->nextOutgoingMessageBatch();
        if (store.failure) return cli::refusal("The messages cannot be read: " + store.failure.description());
        if (source->nextRowID() == before) break;
        if (!batch.empty()) printBatch(batch, before + 1, source->nextRowID());
    }
    if (source->nextRowID() == 0) cli::printLine("There are no messages.");
    return {};
}

}  // namespace

Result<void> keyboardLearnCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const std::vector<Path> plugins = plugInPathsWithExtension("keyboardplugin");
    if (plugins.empty()) return posixError(posix::noSuchFile, "the keyboard has no plug-in to learn from");
    for (const Path& plugin : plugins) TRY(learnFrom(plugin));
    return {};
}
