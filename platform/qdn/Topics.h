#pragma once

#include <span>
#include <string>
#include <string_view>

namespace kondu {
struct Peer;
}

namespace qdn {

// An array of the topics that a program may use.
inline constexpr std::string_view topicsEntitlement = "com.velmar.courier.topics";

inline constexpr std::string_view telephoneTopic = "com.velmar.telephone";
inline constexpr std::string_view quilletTopic = "com.velmar.quillet", visaviTopic = "com.velmar.visavi";

struct Topic {
    enum class Reach {
        ownAndPaired,
        pairedOnly,
        open,       // lists the own and the paired devices, and carries to and from anybody
        telephone,  // lists nobody, and carries from one phone number to another, without an account or a data network
    };

    std::string_view name;
    Reach reach = Reach::ownAndPaired;

    bool lists(bool own, bool paired) const {
        return reach != Reach::telephone && (paired || (own && reach != Reach::pairedOnly));
    }
    bool isOpen() const { return reach == Reach::open || reach == Reach::telephone; }
};

std::span<const Topic> allTopics();
const Topic* findTopic(std::string_view name);
bool mayUseTopic(const kondu::Peer& program, std::string_view topic);  // never one that is not in the table

// Posted when a message waits that nobody is there for. Among a manifest's "NotifyNames" it starts the program.
inline std::string wakingName(std::string_view topic) { return "com.velmar.courier.message." + std::string(topic); }

}  // namespace qdn
