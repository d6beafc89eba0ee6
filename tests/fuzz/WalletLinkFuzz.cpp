#include "platform/passes/WalletDecimal.h"
#include "platform/passes/WalletLink.h"
#include "platform/urls/Urls.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

// Whatever an app opens, a link that is taken from it has the same pieces once it is written out again, and an amount
// in it stays the same number.
void readLink(ByteView bytes) {
    const auto link = WalletLink::parse(asText(bytes), "host/velmar-card/");
    if (!link) return;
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
}

}  // namespace

std::vector<Reader> readers() {
    return {{readLink, {toBytes("wallet://host/velmar-card/pass/a%2Fb/details/?amount=-1.50&b&c=#d")}}};
}
