/*
 * Tests that the limit on values, rather than the one on bytes, stops a message full of nulls,
 * both when writing and when reading.
 */
#include "vuvidir/nearby/Message.h"

#include <gtest/gtest.h>

#include "platform/values/Binary.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"
#include "vuvidir/nearby/Proof.h"

namespace {

using namespace nearby;

// A null takes one byte on a link and 40 in memory.
TEST(Message, HoldsNoMoreValuesThanAnHonestOneNeeds) {
    Message message{.kind = Message::Kind::event, .object = {{"nulls", Array(4000)}}};
    EXPECT_EQ(Message::read(*message.write())->object, message.object);

    // The array alone uses up all 4096 values, so the message's other fields push it over, though
    // its bytes stay far below messageSizeMax.
    message.object["nulls"] = Array(messageValuesMax);
    EXPECT_EQ(message.write().error().code, kSFStatusTooLarge);
    EXPECT_FALSE(Message::read(binary::encode(recordFields::encode(message))));
    EXPECT_EQ(readFields(writeFields(message.object)), Dictionary());
}

}  // namespace
