#include "platform/serverui/ServerPage.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

std::string repeated(std::string_view piece, std::size_t count) {
    std::string all;
    while (count-- > 0) all += piece;
    return all;
}

TEST(ServerPage, HasTitleParagraphsAndElements) {
    const Result<ServerPage> page = ServerPage::parse(toBytes(R"(<?xml version="1.0" encoding="UTF-8"?>
        <page>
          <title>Terms &amp; more</title>
          <paragraph>
             One   <b>bold</b>
             Zoë. </paragraph>
          <paragraph/> <banner>unknown</banner> stray
          <paragraph><![CDATA[<img src="x">]]></paragraph>
          <element name="agree" label="Agree">stray<clientInfo agreeUrl="a?b=1&amp;c"/></element>
        </page>)"));
    ASSERT_TRUE(page) << page.error().text;
    EXPECT_EQ(page->title, "Terms & more");
    EXPECT_THAT(page->paragraphs, ElementsAre("One bold Zoë.", R"(<img src="x">)"));
    ASSERT_EQ(page->elements.size(), 1u);
    EXPECT_EQ(page->elements[0].label, "Agree");
    EXPECT_THAT(page->elements[0].clientInfo, ElementsAre(Pair("agreeUrl", "a?b=1&c")));
}

TEST(ServerPage, RefusesWhatIsUnsafeOrTooMuch) {
    const auto pageWith = [](const std::string& more) { return "<page><paragraph>a</paragraph>" + more + "</page>"; };
    const auto element = [](const std::string& name) { return "<element name='" + name + "' label='L'/>"; };
    const std::pair<std::string, const char*> cases[] = {
        {"", "no element"},
        {"<html><paragraph>a</paragraph></html>", "no page"},
        {"<page><title>a</title></page>", "no paragraph"},
        {"<page><paragraph>a</paragraph>", "no element"},
        {pageWith("<paragraph>\xff</paragraph>"), "not well-formed"},
        {pageWith("&unknown;"), "undefined entity"},
        {"<!DOCTYPE page [<!ENTITY a 'aaaa'>]>" + pageWith("&a;"), "a document type"},
        {"<!DOCTYPE page SYSTEM 'file:///etc/passwd'>" + pageWith(""), "a document type"},
        {pageWith(std::string(ServerPage::sizeMax, ' ')), "too large"},
        {pageWith(repeated("<a>", 16) + repeated("</a>", 16)), "too deep"},
        {pageWith(repeated("<paragraph>a</paragraph>", ServerPage::paragraphsMax)), "too many paragraphs"},
        {pageWith("<title>" + std::string(ServerPage::textSizeMax + 1, 'a') + "</title>"), "too long"},
        {pageWith("<element name='a'><clientInfo a='b'/></element>"), "without name or label"},
        {pageWith(element("a") + element("a")), "twice"},
        {pageWith(element("a") + element("b") + element("c") + element("d") + element("e")), "too many elements"},
    };
    for (const auto& [xml, flaw] : cases) {
        const Result<ServerPage> page = ServerPage::parse(toBytes(xml));
        ASSERT_FALSE(page) << flaw;
        EXPECT_THAT(page.error().text, HasSubstr(flaw));
    }
}

}  // namespace
