#include "account-service/TermsPage.h"

#include <algorithm>

#include "platform/accounts/AccountTerms.h"

namespace {

struct Terms {
    std::string_view name, text;
};
constexpr Terms allTerms[] = {
    {"RoomelSLA",
     "Licence. These terms are made up, and bind nobody. You may use the speaker’s software to play whatever you like, "
     "as loud as your neighbours allow."},
    {"QuolmWarranty", "Warranty. A simulated speaker that breaks is replaced by starting another one."},
    {"Privacy",
     "Privacy. The speaker learns the name of your account, your Wi-Fi network with its key, and its home and room. It "
     "never learns your password."},
    {"Nimbrel", "Nimbrel. Your account lasts as long as whoever runs this server keeps its folder."},
};

}  // namespace

std::optional<std::string> termsPageFor(const Dictionary& request) {
    const Array wanted = request.get("terms", Array());
    if (wanted.empty() || wanted.size() > std::size(allTerms)) return {};
    if (request.get("format", "") != accountTerms::setupAssistantFormat) return {};

    std::string page = "<page>\n<title>Terms and conditions</title>\n";
    for (const Value& entry : wanted) {
        const std::string name = entry.to<Dictionary>().value_or(Dictionary()).get("name", "");
        const Terms* terms = std::ranges::find(allTerms, name, &Terms::name);
        if (terms == std::end(allTerms)) return {};
        page += "<paragraph>" + std::string(terms->text) + "</paragraph>\n";
    }
    return page + R"(<element name="agree" label="Agree"><clientInfo agreeUrl=")" +
           std::string(accountTerms::agreeRequest) + R"("/></element>
<element name="disagree" label="Disagree"/>
</page>
)";
}
