#include "Daemon/paired-unlock/SDUnlockMessages.h"

#include <gtest/gtest.h>

namespace {

template <class Message>
std::string rewritten(std::string_view hex) {
    const auto message = proto::decode<Message>(*fromHex(hex));
    return message ? toHex(message->data()) : "nothing";
}

TEST(SDUnlockMessages, ARefusedPairingHasTheBytesThatPeersRead) {
    SDUnlockSetupSessionCreated refusal;
    refusal.version = 3;
    refusal.errorCode = 187;
    refusal.failureReasons = SDUnlockFailureReason::noPasscode | SDUnlockFailureReason::companionNeedsUnlock;
    refusal.cuffinOldLTKSyncStatus = -1;
    refusal.cuffinNewLTKSyncStatus = 2;
    refusal.ltkHash = Bytes{0xAB};
    EXPECT_EQ(toHex(refusal.data()), "080328bb01300940ffffffffffffffffff0148025201ab");
}

TEST(SDUnlockMessages, EachReadsByItsOwnFields) {
    EXPECT_EQ(rewritten<SDUnlockReset>("08013005"), "0801");
    EXPECT_EQ(rewritten<SDUnlockSetupSessionCreated>("08013005"), "08013005");
    EXPECT_EQ(rewritten<SDUnlockSetupSessionCreated>("3802"), "3801");
    EXPECT_EQ(rewritten<SDUnlockDisable>("12054142"), "nothing");
}

}  // namespace
