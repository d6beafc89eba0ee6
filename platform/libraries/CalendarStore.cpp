#include "platform/libraries/CalendarStore.h"

#include "platform/crypto/Digest.h"
#include "platform/vcard/Cards.h"

void CalendarStore::importICS(Bytes data, Completion<std::vector<std::string>> done) {
    auto import = [this, data = std::move(data)]() -> Result<std::vector<std::string>> {
        const std::size_t count = parseCalendarEvents(asText(data)).size();
        if (count == 0) return posixError(posix::badMessage, "there is no event");
        const std::string hash = toHex(sha256(data));
        TRY(storeFile(hash + ".ics", data));
        std::vector<std::string> urls;
        while (urls.size() < count) urls.push_back("velmar-event://" + hash + "/" + std::to_string(urls.size()));
        return urls;
    };
    perform(std::move(import), std::move(done));
}
