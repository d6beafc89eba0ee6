#pragma once

#include <gmock/gmock.h>

#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "tests/unlock/TestUnlocking.h"

// A phone and its watch, both unlocked, with unlocking still off.
struct PairedDevices : testing::Test, TestUnlocking {
    using Types = std::vector<int>;

    PairedDevices() {
        EXPECT_FALSE(pair(phone.device, watch.device));
        typesOfPairing = takeTypes();
    }

    void enable() {
        const auto answer = watch.enable();
        EXPECT_TRUE(answer->flag) << answer->error.description();
        takeMessages();
    }

    // Answers whether the watch has opened. The messages that locking causes are dropped.
    bool cycle() {
        watch.lock();
        phone.lock();
        takeMessages();
        phone.unlock();
        return !watch.isLocked();
    }

    // The first of that type; the test fails without one.
    static Bytes payloadOf(const std::vector<Message>& messages, int type) {
        const auto found = std::ranges::find(messages, type, &Message::type);
        EXPECT_NE(found, messages.end()) << "no message of type " << type;
        return found == messages.end() ? Bytes() : found->payload;
    }
    std::uint32_t takeResetReason() {
        return proto::decodeOrEmpty<SDUnlockReset>(payloadOf(takeMessages(), 1)).resetReason;
    }

    void expectBothOff() {
        EXPECT_FALSE(phone.saysOn());
        EXPECT_FALSE(watch.saysOn());
    }

    UnlockingDevice &phone = add("Phone", {"phone"}), &watch = add("Watch", {"watch"});
    Types typesOfPairing;
};
