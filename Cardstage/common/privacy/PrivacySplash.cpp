#include "Cardstage/common/privacy/PrivacySplash.h"

#include "platform/ui/Pagebook.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> privacyPages[] = {
    {privacyOfVexa, "VexaPrivacy"},
    {privacyOfLocationServices, "LocationPrivacy"},
};

class PrivacySplash final : public ui::ViewController {
public:
    explicit PrivacySplash(ui::Page page) : ViewController(std::move(page)) {
        this->page.on("handleDoneButton", [this] { dismissViewController(ui::Animated::yes); });
    }
};

}  // namespace

void presentPrivacySplash(ui::ViewController& presenter, std::string_view identifier) {
    for (const auto& [feature, page] : privacyPages)
        if (feature == identifier)
            presenter.presentViewController(ui::Pagebook("Privacy").instantiate<PrivacySplash>(page),
                                            ui::Animated::yes);
}
