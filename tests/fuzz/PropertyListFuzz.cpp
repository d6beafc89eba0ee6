// Whatever the bytes are, what is read of them can be written, and reads the same again. The first byte says how they
// lie.
#include "platform/values/Archive.h"
#include "platform/values/PropertyList.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    const ByteView rest(data + 1, size - 1);
    if (data[0] % 2) {
        static_cast<void>(unarchivedValue(rest, {"A"}));
        return 0;
    }
    const Result<Value> value = plist::read(rest);
    if (!value) return 0;
    CHECK(plist::canHold(*value));
    const Result<Bytes> written = plist::write(*value);
    CHECK(written);
    CHECK(*plist::write(*plist::read(*written)) == *written);  // a number that equals nothing may lie in the value
    return 0;
}
