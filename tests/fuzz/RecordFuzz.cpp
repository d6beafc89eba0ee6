// A record of every kind of field: what is read of any bytes is written the same each time.
#include "platform/records/Record.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

PROTO_RECORD(Sample, (1, u32, small)(2, i32, signedSmall)(3, u64, large)(4, i64, signedLarge)(5, boolean, flag)(
                         6, text, name)(7, bytes, key)(100, u32, late));

void readRecord(ByteView bytes) {
    const std::optional<Sample> record = proto::decode<Sample>(bytes);
    if (!record) return;
    const std::optional<Sample> again = proto::decode<Sample>(record->data());
    CHECK(again && *again == *record && again->hash() == record->hash());
    static_cast<void>(record->description());
}

}  // namespace

std::vector<Reader> readers() {
    Sample sample;
    sample.small = 1;
    sample.signedLarge = -2;
    sample.name = "abc";
    sample.late = 5;
    return {{readRecord, {sample.data()}}};
}
