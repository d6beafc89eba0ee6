#pragma once

#include "platform/passes/WalletPass.h"
#include "platform/ui/Page.h"

struct WalletRow {
    // The label above its value, as in all lists. A value without a label stands alone.
    static WalletRow ofValue(const std::string& label, const std::string& value) {
        return label.empty() ? WalletRow{value} : WalletRow{label, value};
    }

    std::string text, detail;  // may be a stranger's
    ui::Image image;
    Task chosen;  // none: it takes no tap
};

// Fills a column of a page with rows, and hides it while there are none. Owned by the page's controller.
class WalletRows {
public:
    WalletRows(ui::Page& page, std::string outlet) : page_(page), outlet_(std::move(outlet)), column_(page, outlet_) {}

    void set(std::vector<WalletRow> rows);
    void setImage(std::size_t row, const ui::Image& image) const { items_.at(row).setImage(image); }

private:
    ui::Page& page_;
    const std::string outlet_;
    const ui::View column_;
    std::vector<ui::ImageView> items_;
};

// Passes as rows, 50 at a time. The page has the outlets "passRows", "pager", "rangeLabel", "previousButton" and
// "nextButton".
class WalletPassRows {
public:
    using Passes = std::shared_ptr<const std::vector<WalletPass>>;

    WalletPassRows(ui::Page& page, std::function<void(const WalletPass&)> chosen);

    void setPasses(Passes passes);  // keeps its place where it can
    void scrollToTop() { showFrom(0); }
    bool scrollOn();  // false: it was at the end

private:
    void choose(const WalletPass& pass) const;
    void showFrom(std::size_t first);

    WalletRows rows_;
    const ui::View pager_, previousButton_, nextButton_;
    const ui::Label rangeLabel_;
    const std::function<void(const WalletPass&)> chosen_;
    Passes passes_;
    std::size_t first_ = 0;
};

ui::Image WalletImageOfPass(const WalletPass& pass);
std::string WalletKindOfPass(const WalletPass& pass);  // "Credit card"
std::string WalletNameOfPass(const WalletPass& pass);  // never empty
