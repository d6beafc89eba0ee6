// Contact and calendar cards, and addresses.
#include "platform/urls/Urls.h"
#include "platform/values/Check.h"
#include "platform/vcard/Cards.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    static_cast<void>(parseContactCards(text));
    static_cast<void>(parseCalendarEvents(text));

    for (const auto function : {schemeOfURL, hostOfURL, simplifiedDisplayString}) static_cast<void>(function(text));
    if (const std::optional<Path> path = pathOfFileURL(text); path && path->is_absolute())
        CHECK(pathOfFileURL(fileURLForPath(*path)) == path);
    CHECK(percentUnescaped(percentEscaped(text)) == text);
    return 0;
}
