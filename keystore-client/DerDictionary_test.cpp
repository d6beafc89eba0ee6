#include <gtest/gtest.h>

#include <limits>

#include "keystore-client/PackedInput.h"
#include "keystore-client/uncalled/EncodeList.h"

namespace {

Bytes hex(std::string_view text) { return *fromHex(text); }

SecureBytes encoded(const EncodeList& list) {
    SecureBytes dictionary;
    EXPECT_EQ(encode_list_dict(list, &dictionary), 0);
    return dictionary;
}

TEST(PackedInput, LeavesOutAbsentItemsButSendsEmptyOnes) {
    EXPECT_EQ(toHex(vkx_pack_data({{}, asBytes("abc"), asBytes("")})), "02000000030000006162630000000000");
    EXPECT_EQ(toHex(vkx_pack_data({{}, {}})), "00000000");
}

TEST(EncodeList, SortsByKeyTextNotByEncoding) {
    EncodeList list;
    SecureBytes none;
    EXPECT_EQ(encode_list_dict(list, &none), encodeListFailed);
    encode_list_add_number(list, "ab", 2);
    encode_list_add_number(list, "b", 1);
    EXPECT_EQ(toHex(encoded(list)), "311130070c02616202010230060c0162020101");
    EXPECT_EQ(encode_list_sizeof(list), 19u);
}

TEST(EncodeList, WritesNumbersInAsFewBytesAsHoldThem) {
    using Limits = std::numeric_limits<std::int64_t>;
    const std::pair<std::int64_t, const char*> cases[] = {{0, "00"},
                                                          {127, "7f"},
                                                          {128, "0080"},
                                                          {-1, "ff"},
                                                          {-128, "80"},
                                                          {-129, "ff7f"},
                                                          {Limits::max(), "7fffffffffffffff"},
                                                          {Limits::min(), "8000000000000000"}};
    for (const auto& [number, content] : cases) {
        EncodeList list;
        encode_list_add_number(list, "n", number);
        EXPECT_EQ(toHex(*encode_list_get_data(list, "n", ValueExtent::content)), content);
        EXPECT_EQ(der_dict_get_number("n", encoded(list)), number);
    }
}

TEST(EncodeList, NestsMergesAndRefuses) {
    EncodeList inner, list, other;
    encode_list_add_bool(inner, "t", true);
    encode_list_add_list(list, "in", inner);
    encode_list_add_data(list, "long", Bytes(300, 7));
    encode_list_add_number(list, "n", 1);
    encode_list_add_number(other, "n", 2);
    encode_list_merge_dict(list, encoded(other));
    encode_list_merge_list(list, inner);

    const SecureBytes dictionary = encoded(list);
    EXPECT_TRUE(der_dict_is_well_formed(dictionary));
    EXPECT_EQ(toHex(*der_dict_find_value("in", dictionary)), "310830060c0174010101");
    EXPECT_TRUE(der_dict_get_bool("t", dictionary));
    EXPECT_EQ(der_dict_get_data("long", dictionary)->size(), 300u);
    EXPECT_EQ(der_dict_get_number("n", dictionary), 2);

    Bytes room(8);
    EXPECT_EQ(encode_list_cstr_get_data(list, "long", room), encodeListLengthDiffers);
    EXPECT_EQ(encode_list_cstr_get_data(list, "none", room), encodeListKeyAbsent);
    EXPECT_EQ(encode_list_cstr_add_data(list, std::string(128, 'k'), room), encodeListKeyTooLong);
    EXPECT_EQ(encode_list_add_der(list, "cut", hex("0405aa")), encodeListFailed);
    EXPECT_EQ(list.entries.size(), 4u);
}

TEST(DerDictionary, WalkStopsAtADuplicateOrALongFormKeyAndKeepsWhatItFound) {
    const Bytes twice = hex("311830060c016102010130060c016102010230060c0162020103");
    const FindParams found = der_dict_find_params(twice, {"a", "b"});
    EXPECT_TRUE(found.duplicate);
    EXPECT_EQ(found.number("a"), 1);
    EXPECT_FALSE(found.value("b"));

    const Bytes longForm = hex("311130060c016102010130070c810162020103");
    EXPECT_EQ(der_dict_get_number("a", longForm), 1);
    EXPECT_FALSE(der_dict_find_value("b", longForm));
    EXPECT_FALSE(der_dict_is_well_formed(longForm));
}

TEST(DerDictionary, ReadsAndComparesSingleElements) {
    EXPECT_EQ(der_compare(hex("0c026162"), hex("0c03616263")), -1);
    EXPECT_EQ(der_compare(hex("0c03616264"), hex("0c03616263")), 1);
    EXPECT_EQ(der_compare(hex("0c0161"), hex("0c0161ff")), 0);
    EXPECT_EQ(der_compare(hex("0c05"), hex("0c0161")), derUndecodable);
    EXPECT_EQ(der_get_number(hex("0209010000000000000000")), 0);

    std::uint64_t value = 0;
    EXPECT_TRUE(decode_implicit_uint64(der::Tag::integer, &value, hex("020900ffffffffffffffff")));
    EXPECT_EQ(value, ~std::uint64_t{0});
    EXPECT_FALSE(decode_implicit_uint64(der::Tag::integer, &value, hex("020180")));

    std::vector<std::string> elements;
    der_array_iterate(hex("30070201050400"
                          "0500"),
                      [&](ByteView element) {
                          elements.push_back(toHex(element));
                          return elements.size() < 2;
                      });
    EXPECT_EQ(elements, (std::vector<std::string>{"020105", "0400"}));
}

}  // namespace
