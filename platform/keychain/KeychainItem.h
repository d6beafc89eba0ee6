#pragma once

#include "platform/keychain/KeychainKeys.h"
#include "platform/queues/Device.h"

// The keychain's passwords and keys, which are found by their attributes. The calls are synchronous, and for any queue
// of any program.
//
// A query matches on every attribute that it names. One that it leaves out matches anything, except that only
// kKeychainAttrSynchronizable or a persistent reference reaches synced items.
//
// A result is the bytes where only the data or only the reference is asked for, else a dictionary with all that is
// asked for; with kKeychainMatchLimitAll an array of these, the oldest item first.
//
// Reading data, adding and updating need the key bag as the item's kKeychainAttrAccessible says. All else always works.
KeychainStatus KeychainItemAdd(const Dictionary& attributes, Value* result = nullptr);  // needs a class
KeychainStatus KeychainItemCopyMatching(const Dictionary& query, Value* result = nullptr);
KeychainStatus KeychainItemUpdate(const Dictionary& query, const Dictionary& changes);  // all matches, or none
KeychainStatus KeychainItemDelete(const Dictionary& query);                             // all matches

std::string_view KeychainStatusText(KeychainStatus status);

// The same calls on a device that is handed in, also off the queues, and several of them as one. For one thread at a
// time.
class KeychainItems {
public:
    explicit KeychainItems(Device& device = Device::current());
    ~KeychainItems();

    KeychainStatus add(const Dictionary& attributes, Value* result = nullptr);
    KeychainStatus copyMatching(const Dictionary& query, Value* result = nullptr);
    KeychainStatus update(const Dictionary& query, const Dictionary& changes);
    KeychainStatus remove(const Dictionary& query);

    // What the body's calls on this object change is kept only if the body answers success, and the disk has failed
    // none of them. Other writers wait meanwhile: the body must not wait, nor write through another object.
    KeychainStatus transaction(const std::function<KeychainStatus()>& body);

private:
    class Calls;
    const std::unique_ptr<Calls> calls_;
};
