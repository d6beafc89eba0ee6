#include "platform/walletui/WalletRows.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/passes/WalletPassLibrary.h"
#include "platform/values/Text.h"
#include "platform/walletui/WalletFormats.h"

namespace {

constexpr std::size_t passesInSight = 50;

struct PassLook {
    WalletPass::Kind kind;
    const char *drawing, *textKey;
};
constexpr PassLook passLooks[] = {
    {WalletPass::Kind::none, "WalletTicket", "KIND_PASS"},
    {WalletPass::Kind::credit, "CardTypePicker-Credit", "KIND_CREDIT"},
    {WalletPass::Kind::peer, "WalletPeerCard", "KIND_PEER"},
    {WalletPass::Kind::transit, "TransitCard", "KIND_TRANSIT"},
};

const PassLook& lookOf(const WalletPass& pass) {
    const auto found = std::ranges::find(passLooks, pass.kind, &PassLook::kind);
    return found == std::end(passLooks) ? passLooks[0] : *found;
}

}  // namespace

void WalletRows::set(std::vector<WalletRow> rows) {
    for (const ui::View& item : std::exchange(items_, {})) column_.removeSubview(item);
    column_.setHidden(rows.empty());
    for (WalletRow& row : rows) {
        const auto item = ui::View::make(screen::kinds::item).as<ui::ImageView>();
        item.set(screen::keys::text, WalletPlainText(row.text));
        item.set(screen::keys::detail, WalletPlainText(row.detail));
        item.setImage(row.image);
        if (row.chosen) {
            const std::string action = formatText("%s.%d", outlet_, items_.size());
            item.setAction(action);
            page_.on(action, std::move(row.chosen));
        }
        column_.addSubview(item);
        items_.push_back(item);
    }
}

WalletPassRows::WalletPassRows(ui::Page& page, std::function<void(const WalletPass&)> chosen)
    : rows_(page, "passRows"),
      pager_(page, "pager"),
      previousButton_(page, "previousButton"),
      nextButton_(page, "nextButton"),
      rangeLabel_(page, "rangeLabel"),
      chosen_(std::move(chosen)),
      passes_(std::make_shared<std::vector<WalletPass>>()) {
    page.on("handlePreviousButton", [this] { showFrom(first_ - std::min(first_, passesInSight)); });
    page.on("handleNextButton", [this] { scrollOn(); });
}

void WalletPassRows::setPasses(Passes passes) {
    passes_ = std::move(passes);
    showFrom(first_ < passes_->size() ? first_ : 0);
}

bool WalletPassRows::scrollOn() {
    if (first_ + passesInSight >= passes_->size()) return false;
    showFrom(first_ + passesInSight);
    return true;
}

// A payment since the list was read has changed the balance.
void WalletPassRows::choose(const WalletPass& pass) const {
    chosen_(WalletPassLibrary::sharedInstance()->passWithUniqueID(pass.uniqueID).valueOr(pass));
}

void WalletPassRows::showFrom(std::size_t first) {
    first_ = first;
    const std::size_t count = passes_->size(), end = std::min(first + passesInSight, count);
    std::vector<WalletRow> rows;
    for (std::size_t index = first; index < end; ++index) {
        const WalletPass& pass = (*passes_)[index];
        rows.push_back({WalletNameOfPass(pass), pass.organization.empty() ? WalletKindOfPass(pass) : pass.organization,
                        WalletImageOfPass(pass), [this, index] { choose(Passes(passes_)->at(index)); }});
    }
    rows_.set(std::move(rows));
    pager_.setHidden(count <= passesInSight);
    previousButton_.setEnabled(first > 0);
    nextButton_.setEnabled(end < count);
    rangeLabel_.setText(formatText(WalletLocalizedString("PASS_RANGE"), first + 1, end, count));
}

ui::Image WalletImageOfPass(const WalletPass& pass) { return ui::Image::named(lookOf(pass).drawing); }

std::string WalletKindOfPass(const WalletPass& pass) { return WalletLocalizedString(lookOf(pass).textKey); }

std::string WalletNameOfPass(const WalletPass& pass) {
    const std::string name = WalletPlainText(pass.localizedDescription);
    return trimmed(name).empty() ? WalletKindOfPass(pass) : name;
}
