#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// Between the keyboard and the plug-ins from whose texts it learns, which are shared objects with the extension
// "keyboardplugin". This header uses the standard library alone.

// The message store, which the keyboard lends to a plug-in together with its right to read it. Nothing is answered when
// it cannot be read.
class LentMessageStore {
public:
    struct Record {
        std::int64_t itemType = 0, rowID = 0;
        std::int64_t date = 0;  // nanoseconds since 2001; 0 or less: none
        std::uint64_t flags = 0;
        std::string text, handleID;
    };

    virtual ~LentMessageStore() = default;

    virtual std::optional<std::int64_t> greatestRow() = 0;
    // first < row <= last
    virtual std::optional<std::vector<Record>> messagesBetweenRows(std::int64_t first, std::int64_t last) = 0;
};

class LinguisticDataSourceMessage {
public:
    LinguisticDataSourceMessage(double dateSent, std::string recipient, std::string body)
        : dateSent(dateSent), recipient(std::move(recipient)), body(std::move(body)) {}
    virtual ~LinguisticDataSourceMessage() = default;

    virtual std::string description() const = 0;  // without the body

    const double dateSent;  // seconds since 2001
    const std::string recipient, body;
    bool fromMe = false;
    std::uint64_t rowID = 0;
};

class LinguisticDataSource {
public:
    using Batch = std::vector<std::unique_ptr<LinguisticDataSourceMessage>>;

    // A plug-in has one such function, declared extern "C". The caller owns what it answers.
    using Maker = LinguisticDataSource*(LentMessageStore& store);
    static constexpr const char* makerName = "makeLinguisticDataSource";

    virtual ~LinguisticDataSource() = default;

    virtual void reset() = 0;
    virtual std::uint64_t nextRowID() const = 0;
    virtual void setNextRowID(std::uint64_t row) = 0;
    virtual std::uint64_t lastDatabaseRowID() = 0;
    virtual Batch nextOutgoingMessageBatch() = 0;  // may be empty although more follow
};
