#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Result.h"

class Chatterhub;

// The chats as the daemon and its listeners see them. It keeps none in memory, so it is never behind the store; what
// cannot be read is logged and counts as absent. Lives on the main queue.
class IMDChatRegistry {
public:
    enum class LastMessage { skip, load };
    static constexpr std::size_t all = SIZE_MAX;

    explicit IMDChatRegistry(Chatterhub& hub) : hub_(hub) {}

    // Nothing is received or sent before. The completion comes later, on the main queue.
    void loadChatsWithCompletion(std::function<void()> completion);
    bool isLoaded() const { return loaded_; }
    void reload();  // after another program has changed the store: posts the set-up again

    std::optional<IMDChat> existingChatWithGUID(const std::string& guid);
    std::vector<IMDChat> allExistingChatsWithIdentifier(const std::string& identifier, ChatStyle style);
    std::vector<IMDChat> chats();  // the newest first; of the groups that the user has left, those with a message

    bool save(const IMDChat& chat);        // tells nobody
    bool removeChat(const IMDChat& chat);  // with its messages

    // Representations with "unreadCount" and "lastMessage", in the same order.
    Array chatInfo(std::size_t limit, LastMessage lastMessage = LastMessage::load);
    Array _allChatInfo() { return chatInfo(all); }
    // One for each person or group: the newest chat, with the GUIDs of all under "mergedChats".
    Array personCentricGroupedChats(std::size_t limit, LastMessage lastMessage);
    Dictionary dictionaryRepresentationIncludingLastMessage(const IMDChat& chat);
    Dictionary chatIdToLastMessageMapOfOldChats();  // by the chat's GUID

    // Tells the listeners how the chat stands, with `chat:updated:`.
    void updateStateForChat(const IMDChat& chat);
    void startHandleIDPopulation();

    // With one handle or none a message in the sender's chat, with several one in their group.
    void simulateMessageReceive(const std::string& content, const std::string& serviceName,
                                const std::vector<std::string>& handles, const std::string& sender);

private:
    Array representationsOf(const std::vector<IMDChat>& chats, LastMessage lastMessage);

    Chatterhub& hub_;
    bool loaded_ = false;
    Lifetime lifetime_;
};
