/*
 * Checks two gates that screen updates pass through: secure text must reach viewers as dots, and
 * updates past a size or depth bound must be refused. The first test applies the plain update to
 * one scene and the masked one to its copy, then compares what a viewer could read.
 */
#include <gtest/gtest.h>

#include "platform/kondu/Call.h"
#include "platform/values/RecordFields.h"
#include "plinthos/DataSize.h"
#include "plinthos/SecureText.h"

namespace {

using namespace screen;

Element pageWithField(Dictionary properties) {
    return {1, kinds::page, {}, {}, {{2, kinds::field, {}, std::move(properties)}}};
}

TEST(SecureText, NoUpdateForViewersHoldsItWheneverTheFieldBecomesSecure) {
    const Change secure{2, keys::secure, true}, open{2, keys::secure, {}};
    // The animation carries the earlier text, so a leak could come from there too; "s3cre" begins
    // both strings, and the search below finds either.
    const Change typed{2, keys::text, "s3cret", Animation{.from = "s3cre"}};
    const struct {
        const char* name;
        Dictionary before;
        Update update;
        const char* shown;
    } cases[] = {
        {"a whole page", {}, {{pageWithField({{keys::secure, true}, {keys::text, "s3cret"}})}}, "••••••"},
        {"a page, then the flag", {}, {{pageWithField({{keys::text, "s3cret"}})}, {}, {secure}}, "••••••"},
        {"typed", {{keys::secure, true}}, {.changes = {typed}}, "••••••"},
        {"typed, then the flag", {}, {.changes = {typed, secure}}, "••••••"},
        {"the flag later", {{keys::text, "ab"}}, {.changes = {secure}}, "••"},
        {"cleared and opened", {{keys::secure, true}}, {.changes = {typed, {2, keys::text, "ab"}, open}}, "ab"},
        {"in a page that goes", {{keys::secure, true}}, {{}, std::vector<ElementId>(), {typed}}, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Scene owners{{pageWithField(c.before)}}, viewers = owners;
        owners.apply(c.update);
        // The masking needs the scene after the update, since the field's final state decides what
        // may be shown.
        const Update sent = withoutSecureText(c.update, owners);
        viewers.apply(sent);
        EXPECT_EQ(recordFields::encode(sent).description().find("s3cre"), std::string::npos);
        if (c.shown) {
            EXPECT_EQ(viewers.find(2)->text(), c.shown);
        }
    }
}

TEST(DataSize, RefusesWhatIsBeyondABound) {
    Element deep = pageWithField({});
    Value nested;
    for (std::size_t depth = 0; depth < elementDepthMax; ++depth) {
        // The page and its field are there before the first wrap, so elementDepthMax more levels
        // end past the bound.
        deep = {3, kinds::row, {}, {}, {deep}};
        nested = Array{nested};
    }
    // In the second entry, elementsMax children and their parent come to elementsMax + 1 elements.
    const std::vector<Element> refused[] = {
        std::vector<Element>(pagesMax + 1),
        {{.children = std::vector<Element>(elementsMax)}},
        {deep},
        {pageWithField({{"nested", nested}})},
        {pageWithField({{"image", Bytes(sceneSizeMax)}})},
        {pageWithField({{"object", kondu::makeTarget([](kondu::Call) {})}})},
    };
    // The pointer difference prints the index of the entry that failed.
    for (const std::vector<Element>& pages : refused) EXPECT_FALSE(sizeOfUpdate({pages})) << &pages - refused;
    EXPECT_TRUE(sizeOfUpdate({{pageWithField({{"image", Bytes(sceneSizeMax / 2)}})}}));
}

}  // namespace
