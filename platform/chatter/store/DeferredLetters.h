#pragma once

#include "platform/values/Result.h"
#include "platform/values/Value.h"

class StoreFile;

// Receipts and delete commands that came while the store was the unprotected file. They may be about messages of the
// real one, and so wait until the rows have been moved. So does the news of a message, for the messages app. For its
// file's queue.
class DeferredLetters {
public:
    struct Deferred {
        std::int64_t rowID = 0;
        std::string sender;
        Dictionary letter;
    };

    explicit DeferredLetters(StoreFile& file) : file_(file) {}

    // A received message, under no sender.
    Result<void> addNewsOf(const std::string& guid) { return add("", {{newsKey, guid}}); }
    static std::string newsIn(const Deferred& deferred) { return deferred.letter.get(newsKey, ""); }

    // Equal ones are one: a move of rows that was cut short brings them again.
    Result<void> add(const std::string& sender, const Dictionary& letter);
    Result<std::vector<Deferred>> all();  // the oldest first
    Result<void> remove(const Deferred& followed);

private:
    static constexpr const char* newsKey = "news";

    StoreFile& file_;
};
