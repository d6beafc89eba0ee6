#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "platform/queues/Lifetime.h"

namespace kondu {

// What each other process makes this program hold, over all its connections and whichever service it asks. The
// program's one: `Program::current().shared<kondu::Holdings>()`. For any thread.
class Holdings : public std::enable_shared_from_this<Holdings> {
public:
    struct Kind {
        std::string_view name;  // a constant
        std::size_t perProcessMax;
    };

    // Nothing when it would be too much. What was taken counts for as long as the answer is kept.
    std::optional<Subscription> take(int process, const Kind& kind, std::size_t amount = 1);

private:
    std::mutex mutex_;
    std::map<std::pair<int, std::string_view>, std::size_t> amounts_;
};

}  // namespace kondu
