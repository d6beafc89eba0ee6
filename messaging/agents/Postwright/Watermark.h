#pragma once

#include <cstdint>

class IMDMessageStore;

// How far a check of the whole store has got: a row, kept in the preferences.
class Watermark {
public:
    enum class Of { expire, watchdog, downgrade };

    explicit Watermark(Of check) : check_(check) {}

    // For the store's queue. The first call sets back one that lies beyond the store's rows, as in a rebuilt store.
    std::int64_t read(IMDMessageStore& messages);
    void write(std::int64_t row) const;  // for any queue

private:
    const Of check_;
    bool wasCompared_ = false;
};
