#pragma once

#include "platform/ui/Page.h"
#include "platform/walletui/WalletTransactionMapView.h"

// The views of one transaction, which are placed by hand. A label without a text is not on the card. Belongs to the
// main queue.
class TransactionCard {
public:
    struct Line {
        enum class WhenTooLong { cuts, shrinks, wraps };

        Line(std::string outlet, ui::Font font, WhenTooLong whenTooLong, int linesMax = 1);
        double fit(double width) const;  // writes the label, and answers its height

        std::optional<std::string> text;
        const ui::Label label;
        const ui::Font font;
        const WhenTooLong whenTooLong;
        const int linesMax;
    };

    explicit TransactionCard(const ui::Page& page);

    // Answers the card's height; 0 while it is empty.
    double layOut(double width) const;

    const ui::View containerView;  // transparent at first
    const WalletTransactionMapView mapView;
    bool showsMap = false;
    Line amount, cardName, subtitle, description, date, balance;

private:
    const ui::View mapHairline_, bottomRule_;
};
