#include "DemoApp/DemoContent.h"

#include "platform/apps/SystemApps.h"
#include "platform/filetypes/Types.h"

namespace demo {
namespace {

using namespace systemApps;

constexpr std::string_view mail = "com.velmar.pocketmail";

Group files(std::string_view sender, float seconds, std::string_view preview, std::vector<std::string> names) {
    Group group{sender, seconds, 0, {}};
    for (const std::string& name : names) group.samples.push_back({ItemURL{"file:" + name}, {}, preview});
    return group;
}

Group links(std::string_view sender, std::vector<Sample> samples) { return {sender, 0.1f, 100, std::move(samples)}; }

ItemURL linkOf(const SystemApp& app, std::string_view path) { return {app.webAddress().append(path)}; }

// clang-format off
struct Groups {
    Group events = files(calendar.bundleID, 1, "calendar", {"Conference.ics", "New_Year's_Party.ics"});
    Group contacts = files(rostrel.bundleID, 1, "contact", {"single_person.vcf", "見本花子.vcf", "multi_person.vcf"});
    Group images = files(framehall.bundleID, 2, {}, {"initial_image.JPG", "kitten.jpg", "puppy.jpg"});
    Group svgImages = files("com.velmar.filewell", 2, {}, {"beacon.svg"});
    Group writings = files(mail, 2, "document", {"Annual_Bulletin.odt", "Bake_Sale_Flyer.odt"});
    Group passes = files(ticketra.bundleID, 1, "pass", {"boarding_pass.pass", "ticket.pass"});
    Group pdfs = files(mail, 2, "document", {"one_page.pdf", "large_pdf_document.pdf"});
    Group drawings = files(mail, 1, "document", {"drawing.ssdw"});
    Group texts = files(mail, 1, "document", {"shopping_list.txt", "packing_list.txt"});
    Group videos = files(framehall.bundleID, 10, "video", {"sunrise.mov"});
    Group recordings = files(voxnote.bundleID, 3, "recording", {"humming.m4a", "whistling.m4a"});

    Group friends = links(locaterr.bundleID, {{ItemURL{"lcf1://foo"}, "Location"}});
    Group journal = links(snapmere.bundleID, {{linkOf(snapmere, "journal/1"), "Snapmere Journal"}});
    Group office = links(penmere.bundleID, {{linkOf(penmere, "document/1#School%20Report"), "School Report"}});
    Group live = links(slidewell.bundleID, {{linkOf(slidewell, "live/1"), "Check out this Slidewell Live presentatation", "document"}});
    Group shared = links(mail, {
        {linkOf(pondlark, "penmere/1#Minutes"), "Check out this Penmere document", "document"},
        {linkOf(pondlark, "slidewell/2#Outlook"), "Check out this Slidewell presentation"},
        {linkOf(pondlark, "cellwick/3#Budget"), "Check out this Cellwick spreadsheet"}});
    Group store = links(wrenmart.bundleID, {
        {linkOf(folian, "book/1"), "Check out this book", "store"},
        {linkOf(casterly, "podcast/2"), "Check out this podcast", "store"},
        {linkOf(lectoria, "course/3"), "Check out this course", "store"},
        {linkOf(wrenmart, "album/4"), "Check out this album", "store"},
        {linkOf(wrenmart, "movie/5"), "Check out this movie collection", "store"},
        {linkOf(wrenmart, "tv-season/6"), "Check out this tv-season", "store"},
        {linkOf(wrenmart, "audiobook/7"), "Check out this audiobook", "store"}});
    Group maps = links(chartlet.bundleID, {{linkOf(chartlet, "?address=1%20Example%20Way"), "Velmar Inc.", "map"}});
    Group telephone = links(mail, {{ItemURL{"tel://+1-800-555-0100"}, "Velmar Inc.", "map"}});
    Group web = links(mail, {
        {ItemURL{"https://example.org"}, "Check out example.org", "web"},
        {ItemURL{"https://example.com"}, "Check out example.com", "web"},
        {ItemURL{"https://example.net"}, "Check out example.net", "web"}});
    Group webAsString = links(mail, {{std::string("https://example.org"), "Check out example.org", "web"}});
    Group webInText = links(mail, {{std::string("Visit https://example.org to see what is new."), "Check out example.org", "web"}});
    Group restaurant = links(mail, {{ItemURL{"dinevue://restaurant/the-copper-ladle"}, "The Copper Ladle", "map"}});

    Group data{mail, 1, 100, {{Bytes{}, "My Generic Data", {}, types::html}}};
    Group strings{mail, 0.5f, 200, {
        {std::string("This is the first string\nIt has one line break"), "some subject"},
        {std::string("This is the second string\nIt has two\n line breaks"), "some subject"}}};
    Group styled{mail, 0.5f, 200, {{AttributedString{"Hello. This is a test attributed string.",
        {{3, 5, "background", "yellow"}, {10, 7, "color", "green"}, {20, 10, "font", "bold system 20"}}}}}};
};

std::vector<Category> categoriesOf(const Groups& the) {
    const auto one = [](const Group& group, std::size_t position = 0) { return Choice{&group, position}; };
    const auto every = [](const Group& group) { return Choice{&group, {}}; };
    return {
        {"Photos and Videos", {
            {{}, {one(the.images)}},
            {{}, {every(the.images)}},
            {{}, {one(the.videos)}},
            {{}, {one(the.images), one(the.images, 1), one(the.videos)}},
            {{}, {one(the.svgImages)}}}},
        {"Native Documents", {
            {"Single Person Vcard", {one(the.contacts)}},
            {"Non English Vcard", {one(the.contacts, 1)}},
            {"Multi Person Vcard", {one(the.contacts, 2)}},
            {"Three Vcards", {every(the.contacts)}},
            {"One Calendar Event", {one(the.events)}},
            {"Two Calendar Events", {every(the.events)}},
            {"One Pass", {one(the.passes)}},
            {"Two Passes", {every(the.passes)}},
            {"One Voxnote", {one(the.recordings)}},
            {"Two Voxnotes", {every(the.recordings)}},
            {"One Text Document", {one(the.texts)}},
            {"Two Text Documents", {every(the.texts)}}}},
        {"Velmar Store Links", {
            {"Folian Link", {one(the.store)}},
            {"Podcast Link", {one(the.store, 1)}},
            {"Lectoria Link", {one(the.store, 2)}},
            {"Music Link", {one(the.store, 3)}},
            {"Movie Link", {one(the.store, 4)}},
            {"TV Show Link", {one(the.store, 5)}},
            {"Audio Book Link", {one(the.store, 6)}},
            {"Ringtone Link", {}}}},
        {"Chartlet Links", {
            {"Chartlet Link", {one(the.maps)}}}},
        {"Web Links", {
            {"One Web Link", {one(the.web)}},
            {"Three Web Links", {every(the.web)}},
            {"One Web Link As String", {one(the.webAsString)}},
            {"One Web Link As Part Of Text Block", {one(the.webInText)}}}},
        {"Documents", {
            {"One PDF", {one(the.pdfs)}},
            {"Two PDFs", {every(the.pdfs)}},
            {"One Penmere Document", {one(the.writings)}},
            {"Two Penmere Documents", {every(the.writings)}},
            {"One PDF And One Penmere Document", {one(the.pdfs), one(the.writings)}},
            {"One Custom File", {one(the.drawings)}}}},
        {"Links", {
            {"One Telephone Link", {one(the.telephone)}},
            {"One Locaterr Friends Link", {one(the.friends)}},
            {"One Dinevue Link", {one(the.restaurant)}},
            {"One Web Link And One Dinevue Link", {one(the.web), one(the.restaurant)}},
            {"One Snapmere Link", {one(the.journal)}},
            {"One Penmere Link", {one(the.office)}},
            {"One Shared Slidewell Live Link", {one(the.live)}},
            {"One Shared Penmere Link", {one(the.shared)}},
            {"One Shared Slidewell Link", {one(the.shared, 1)}},
            {"One Shared Cellwick Link", {one(the.shared, 2)}},
            {"Three Shared Nimbrel Documents Link", {every(the.shared)}}}},
        {"Objects", {
            {"One String", {one(the.strings)}},
            {"Two Strings", {every(the.strings)}},
            {"One Attributed String", {one(the.styled)}},
            {"One Data Document", {one(the.data)}}}},
    };
}
// clang-format on

}  // namespace

const std::vector<Category>& categories() {
    static const Groups groups;
    static const std::vector<Category> table = categoriesOf(groups);
    return table;
}

}  // namespace demo
