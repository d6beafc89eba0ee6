#pragma once

#include "VelmarIDAgent/SDVelmarIDDatabaseManager.h"

// The keys of the agent's meta-info.
namespace metaKey {
inline constexpr std::string_view lastSignInDate = "LastSignInDate";
inline constexpr std::string_view lastSignOutDate = "LastSignOutDate";
inline constexpr std::string_view lastSignOutVelmarID = "LastSignOutVelmarID";
inline constexpr std::string_view lastAllGoodDate = "LastAllGoodDate";
inline constexpr std::string_view lastKeyVerificationDate = "LastKeyVerificationDate";
inline constexpr std::string_view lastKeychainCountDate = "LastKeychainCountDate";
inline constexpr std::string_view keychainCleanupTag = "KeychainCleanupTag";
}  // namespace metaKey

// What the agent knows of itself and of the signed-in account. The main queue alone changes it, and reads it through
// the arrow. Other queues read a snapshot.
class AgentState {
public:
    struct Snapshot {
        Date creationDate;
        bool eduMode = false, agentEnabled = false;
        std::string pushEnvironment = "production";
        std::string velmarID;                                  // empty: none
        std::shared_ptr<SDVelmarIDDatabaseManager> dbManager;  // from the first verify pass on an unlocked device
        bool identityRequestRunning = false;

        std::optional<SFVelmarIDAccount> account(const std::string& id) const;
        Dictionary metaInfo() const;
        SFVelmarIDAccountState accountState() const;
        std::string detailedDescription() const;
    };

    AgentState();

    Snapshot snapshot() const;
    const Snapshot* operator->() const { return &state_; }
    template <class T>
    void update(T Snapshot::*field, std::type_identity_t<T> value) {
        const std::lock_guard lock(mutex_);
        state_.*field = std::move(value);
    }
    void setMetaInfoValue(const Value& value, std::string_view key);

private:
    mutable std::mutex mutex_;
    Snapshot state_;
};
