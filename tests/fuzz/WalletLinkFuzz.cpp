#include "platform/passes/WalletDecimal.h"
#include "platform/passes/WalletLink.h"
#include "platform/urls/Urls.h"
#include "platform/values/Check.h"

// Whatever an app opens, a link that is taken from it has the same pieces once it is written out again, and an amount
// in it stays the same number.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    const auto link = WalletLink::parse({reinterpret_cast<const char*>(bytes), size}, "host/velmar-card/");
    if (!link) return 0;
    std::string url = "wallet://" + percentEscaped(link->route) + (link->components.empty() ? "" : "/");
    for (std::size_t place = 1; place < link->components.size(); ++place)
        url += percentEscaped(link->components[place]) + "/";
    url += "?";
    for (const WalletLink::QueryItem& item : link->query) {
        url += percentEscaped(item.name) + "=" + percentEscaped(item.value) + "&";
        if (const auto amount = WalletDecimal::parse(item.value))
            CHECK(WalletDecimal::parse(amount->text())->plus(amount->negated())->isZero());
    }
    const WalletLink again = WalletLink::parse(url, "").value();
    CHECK(again.route == link->route && again.components == link->components &&
          again.query.size() == link->query.size());
    return 0;
}
