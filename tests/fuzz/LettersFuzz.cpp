// What another person's device puts into a letter, a photo stream or an album, as the programs of the receiver take it.
#include "platform/chatter/sessions/Letter.h"
#include "platform/glimvar/Item.h"
#include "platform/values/Binary.h"
#include "platform/values/Text.h"
#include "tests/fuzz/Readers.h"

namespace {

// Expects fields of any type and content, and checks what the receiver relies on once a letter is
// decoded.
void readLetter(const Dictionary& fields) {
    const Letter letter = recordFields::decode<Letter>(fields);
    // Reading the same item twice must give equal content, so nothing in the result may depend on
    // the call.
    if (const auto item = IMItem::decode(letter.item)) {
        static_cast<void>(item->description());
        if (const auto content = contentOf(*item)) {
            CHECK(isProperName(content->guid) && isUtf8(content->text) && contentOf(*content) == content);
            static_cast<void>(dateFromNanoseconds(content->time));
        }
    }
    // A view from a stranger may list any number of people; what is learnt of it must keep to both
    // limits.
    if (letter.group && letter.group->view) {
        GroupView learnt;
        learnt.learn(*letter.group->view);
        CHECK(learnt.members().size() <= groupMembersMax && learnt.people.size() <= GroupView::peopleMax);
    }
    // Only proper parcels are turned into paths. Their files must land directly in the folder: a
    // name such as "../b" would give "/in/../b", which normalises to "/b" with the parent "/".
    if (!areProper(letter.parcels)) return;
    for (const Parcel& parcel : letter.parcels)
        CHECK(Path(parcel.transferIn("/in").path).lexically_normal().parent_path() == "/in");
}

// Bytes that don't decode, or hold something other than a dictionary, become an empty dictionary,
// so a letter without fields is read too.
void readAnyLetter(ByteView bytes) {
    readLetter(binary::decode(bytes).value_or(Value()).to<Dictionary>().value_or(Dictionary()));
}

// Many fields are filled because changed() walks the fields that its example has.
const Letter example{
    .kind = Letter::Kind::item,
    .item =
        IMItem{.guid = "a", .text = "b", .body = {Dictionary{{"text", "b"}}}, .association = {{"length", 1}}}.encode(),
    .group = Letter::Group{"a", "b", "c", {"d"}, GroupView{{{"d", 1}, {"e", 2, true}}, "c", 3}},
    .command = {{"message", Array{"a"}}},
    .parcels = {{.guid = "a",
                 .name = "b.png",
                 .typeIdentifier = "image.png",
                 .isSticker = true,
                 .stickerUserInfo = {{"a", "b"}},
                 .stored = StoredFile{"a", "b", Bytes(32), Bytes(32), 100}}}};

void readChangedLetter(ByteView bytes) { readLetter(changed(recordFields::encode(example), bytes)); }

// The item is changed field by field. Once it passes checkBounds(), its GUID must be proper and
// survive packing and unpacking.
void readAlbumItem(ByteView bytes) {
    static const glimvar::Item item{
        .kind = glimvar::Item::Kind::collection, .GUID = "a", .assets = {{.fileName = "b"}}};
    const auto read = recordFields::decode<glimvar::Item>(changed(recordFields::encode(item), bytes));
    if (read.checkBounds())
        CHECK(glimvar::isProperGUID(read.GUID) &&
              glimvar::unpack<glimvar::Item>(glimvar::pack(read)).GUID == read.GUID);
}

}  // namespace

std::vector<Reader> readers() {
    return {
        {readAnyLetter, {binary::encode(recordFields::encode(example))}}, {readChangedLetter, {}}, {readAlbumItem, {}}};
}
