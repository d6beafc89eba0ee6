#include "platform/chatterbase/Capabilities.h"

#include <span>

namespace {

// By bit. A bit without a name is shown as its number.
constexpr const char* listenerBitNames[] = {"Chats",
                                            "SendMessages",
                                            "ChatCountsObserver",
                                            "DatabaseUpdateObserver",
                                            "OnDemandChatRegistry",
                                            "TruncatedChatRegistry",
                                            "SkipLastMessageLoad",
                                            "FileTransfers",
                                            "OneTimeCode",
                                            "ManageStatus",
                                            "Accounts",
                                            "BuddyList",
                                            "MessageHistory",
                                            "ModifyReadState",
                                            "VCInvitations",
                                            "AVObserver",
                                            "VelmarVC",
                                            "VelmarAC",
                                            "VelmarLegacyVC"};
constexpr const char* callBitNames[] = {"ConferenceActive", nullptr, "Camera", "Microphone", "Available"};

std::string namesOfBits(std::uint64_t mask, std::size_t firstNamed, std::span<const char* const> names) {
    std::string text;
    for (std::size_t bit = 0; bit < 64; ++bit) {
        if (!(mask >> bit & 1)) continue;
        const char* name = bit >= firstNamed && bit - firstNamed < names.size() ? names[bit - firstNamed] : nullptr;
        if (!text.empty()) text += ", ";
        text += name ? name : "bit " + std::to_string(bit);
    }
    return text.empty() ? "None" : text;
}

}  // namespace

std::string IMStringFromCHBListenerCapabilities(Capabilities mask) { return namesOfBits(mask, 0, listenerBitNames); }

std::string IMStringFromCallCapabilities(CallCapabilities mask) { return namesOfBits(mask, 16, callBitNames); }
