/*
 * Stacks the views of one transaction in a column: the map, the labels, then a ruled-off balance.
 * The constructor names the views and puts them into a container that starts transparent. Each
 * layOut hides them all, shows and places those that have content, and sizes the container around
 * them. A line writes its text into its label only while it is fitted, so a change to a text or to
 * showsMap is seen at the next layOut.
 */
#include "wallet/tallynote/TransactionCard.h"

#include "platform/ui/Node.h"
#include "platform/values/Text.h"
#include "platform/walletui/WalletFormats.h"

namespace {

constexpr double mapHeight = 120, ruleHeight = 1, sideInset = 16;
constexpr double aboveFirstLabel = 10, betweenLabels = 3, belowLabels = 23, aroundBalance = 16;
constexpr double shrunkPointsMin = 12;
constexpr ui::Font amountFont{56, true}, strongSubheadline{15, true}, subheadline{15}, bodyFont{17};

ui::View namedView(ui::View view, std::string outlet) {
    view.node()->outlets.push_back(std::move(outlet));
    return view;
}

}  // namespace

TransactionCard::Line::Line(std::string outlet, ui::Font font, WhenTooLong whenTooLong, int linesMax)
    : label(namedView(ui::View::make(screen::kinds::text), std::move(outlet)).as<ui::Label>()),
      font(font),
      whenTooLong(whenTooLong),
      linesMax(linesMax) {}

// At a width of 1e9 nothing has to wrap, so that height stands for one line, and a text is too
// long once it needs more than linesMax of them. The line must have a text, which layOut checks
// before it calls.
double TransactionCard::Line::fit(double width) const {
    const auto isTooLong = [&] { return label.fittedHeight(width) > linesMax * label.fittedHeight(1e9); };
    ui::Font fitted = font;
    label.setFont(fitted);
    label.setText(*text);
    // The amount starts at 56 points and loses 2 in each round. It stops at 12, even if the text
    // is still too long.
    if (whenTooLong == WhenTooLong::shrinks)
        for (; fitted.points > shrunkPointsMin && isTooLong(); label.setFont(fitted)) fitted.points -= 2;
    // Starts again from the whole text in each round with a limit one lower: for 10 code points
    // the first limit is 9, and the last one tried is 2.
    if (whenTooLong == WhenTooLong::cuts)
        for (std::size_t kept = toCodePoints(*text).size(); kept > 2 && isTooLong();)
            label.setText(WalletPlainText(*text, --kept));
    return label.fittedHeight(width);
}

TransactionCard::TransactionCard(const ui::Page& page)
    : containerView(namedView(ui::View::make(screen::kinds::overlay), "containerView")),
      amount("amountLabel", amountFont, Line::WhenTooLong::shrinks),
      cardName("cardNameLabel", strongSubheadline, Line::WhenTooLong::cuts),
      subtitle("subtitleLabel", strongSubheadline, Line::WhenTooLong::cuts, 2),
      description("descriptionLabel", strongSubheadline, Line::WhenTooLong::cuts, 2),
      date("dateLabel", subheadline, Line::WhenTooLong::wraps),
      balance("balanceLabel", bodyFont, Line::WhenTooLong::wraps),
      mapHairline_(namedView(ui::View::make("rule"), "mapHairline")),
      bottomRule_(namedView(ui::View::make("rule"), "bottomRule")) {
    containerView.setAlpha(0);
    page.section(screen::kinds::content).addSubview(containerView);
    for (const ui::View& view :
         std::initializer_list<ui::View>{namedView(mapView, "mapView"), mapHairline_, amount.label, cardName.label,
                                         subtitle.label, description.label, date.label, bottomRule_, balance.label})
        containerView.addSubview(view);
}

double TransactionCard::layOut(double width) const {
    double y = 0;
    const auto place = [&](const ui::View& view, double gap, double inset, double height) {
        view.setHidden(false);
        view.setFrame({inset, y + gap, width - 2 * inset, height});
        y += gap + height;
    };
    for (const auto& child : containerView.node()->children) ui::View(child).setHidden(true);

    if (showsMap) {
        place(mapView, 0, 0, mapHeight);
        place(mapHairline_, 0, 0, ruleHeight);
    }
    // The first label that has a text takes the gap of 10 and leaves 3 for the others, whichever
    // lines are missing.
    double gap = aboveFirstLabel;
    for (const Line* line : {&amount, &cardName, &subtitle, &description, &date})
        if (line->text)
            place(line->label, std::exchange(gap, betweenLabels), sideInset, line->fit(width - 2 * sideInset));
    if (balance.text) {
        place(bottomRule_, belowLabels, 0, ruleHeight);
        place(balance.label, aroundBalance, 0, balance.fit(width));
    }

    // With only a date 18 high, y is 10 + 18 = 28 and the card is 28 + 23 = 51 high. With a
    // balance the 23 lies above the rule, and 16 closes the card.
    const double height = y + (balance.text ? aroundBalance : belowLabels);
    containerView.setFrame({0, 0, width, height});
    // Tests y, because height is at least 23 even when nothing was placed.
    return y > 0 ? height : 0;
}
