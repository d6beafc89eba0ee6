// Whatever the bytes are, what is read of them can be written, and reads the same again.
#include "platform/values/Archive.h"
#include "platform/values/Binary.h"
#include "platform/values/PropertyList.h"
#include "tests/fuzz/Readers.h"

namespace {

void readPropertyList(ByteView bytes) {
    constexpr std::size_t fewValues = 4;
    if (const Result<Value> small = plist::read(bytes, fewValues)) CHECK(binary::extentOf(*small).values <= fewValues);
    const Result<Value> value = plist::read(bytes);
    if (!value) return;
    CHECK(plist::canHold(*value));
    const Result<Bytes> written = plist::write(*value);
    CHECK(written);
    CHECK(*plist::write(*plist::read(*written)) == *written);  // a number that equals nothing may lie in the value
}

void readArchive(ByteView bytes) { static_cast<void>(unarchivedValue(bytes, {"A"})); }

}  // namespace

std::vector<Reader> readers() {
    const Dictionary values{{"a", Array{1, -2, 0.5, true}}, {"b", Bytes{1}}, {"d", "Zoë"}, {"e", Date{1.5}}};
    return {{readPropertyList, {*plist::write(values), *plist::write(values, plist::Format::xml)}},
            {readArchive, {archivedData(Archived{"A", values})}}};
}
