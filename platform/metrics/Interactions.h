#pragma once

#include "platform/values/Result.h"

// The device's memory of what its user has shared with whom, from which suggestions can be made. It stays in the
// device's folder, in one bounded file that only the user can read. For any queue of a program.

inline constexpr std::string_view ActivityTypeFlicket = "com.velmar.activity.Flicket";
inline constexpr std::string_view interactionsFile = "Library/Interactions/interactions.jsonl";

struct Interaction {
    enum class Direction { incoming = 0, outgoing = 1 };
    enum class Mechanism { unknown = 0, sharing = 13 };
    struct Recipient {
        std::string accountIdentifier, displayName, contactIdentifier;
    };
    struct Attachment {
        std::string type, contentText = {}, contentURL = {};
    };

    std::string bundleID, targetBundleID;
    Direction direction = Direction::incoming;
    Mechanism mechanism = Mechanism::unknown;
    Recipient recipient;
    std::vector<Attachment> attachments = {};
};

Result<void> recordInteraction(const Interaction& interaction);  // as one that has ended now
