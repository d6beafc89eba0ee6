/*
 * Adds cards to the wallet store, records payments on them and lists both. A payment is put
 * together from the command line or from a JSON file, stored, printed as a link and last announced
 * as a notification under the wallet app's bundle identifier. Both ways start from the same
 * prefilled Payment, and the notification and the list share one summary line. Storing comes
 * first, so a payment whose notification fails is still recorded and its link is already printed.
 */
#include "tools/device/WalletCommands.h"

#include <algorithm>

#include "platform/launch/Options.h"
#include "platform/log/Log.h"
#include "platform/passes/WalletConstants.h"
#include "platform/passes/WalletDecimal.h"
#include "platform/passes/WalletLink.h"
#include "platform/passes/WalletPassLibrary.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "platform/values/Json.h"
#include "platform/values/RecordFields.h"
#include "platform/values/Text.h"
#include "tools/device/ScreenSession.h"

namespace {

using Payment = WalletPaymentTransaction;

// The order must follow the enum: a position found here is cast to a Kind, and a Kind is used as
// an index.
constexpr std::string_view passKindNames[] = {"pass", "credit", "peer", "transit"};  // by WalletPass::Kind
constexpr std::size_t paymentFileSizeMax = 16 << 10, cardNameSizeMax = 200;

// Compares the whole description or the whole unique ID. Descriptions can repeat, so just a single
// match is accepted: with two cards called Blue, the name Blue is refused, and the unique ID is
// the way to pick one.
Result<WalletPass> cardNamed(const std::string& name) {
    std::vector<WalletPass> cards = TRY(WalletStore().passes());
    std::erase_if(cards,
                  [&](const WalletPass& card) { return card.localizedDescription != name && card.uniqueID != name; });
    if (cards.size() == 1) return cards[0];
    return cli::refusal(cards.empty()
                            ? "There is no card " + name + ". " + cli::toType("device wallet list") + " lists them."
                            : "Several cards are called " + name + ". Name one by the end of its link.");
}

// The name of the first member that has not come through into the record: it is unknown, or of another kind.
std::optional<std::string> firstUnread(const std::string& name, const Value& given, const Value& taken) {
    if (given.as<Dictionary>() && taken.as<Dictionary>()) {
        // Walks the given members alone, so fields that the record adds by itself do not count.
        // The innermost name is reported, not the path to it.
        for (const auto& [key, value] : *given.as<Dictionary>())
            if (auto unread = firstUnread(key, value, taken.as<Dictionary>()->at(key))) return unread;
        return {};
    }
    // Lists are compared item by item when their lengths agree. With two items given and one
    // taken, the test at the end fails and the list's own name is reported.
    if (const Array* ours = given.as<Array>(), *theirs = taken.as<Array>();
        ours && theirs && ours->size() == theirs->size()) {
        for (std::size_t index = 0; index < ours->size(); ++index)
            if (auto unread = firstUnread(name, (*ours)[index], (*theirs)[index])) return unread;
        return {};
    }
    // A number may come back as another kind, such as 5 given and 5.0 taken, so equal numbers
    // count as read. The first to() keeps two values that are both no number from passing as
    // equal, as two empty optionals would.
    if (given == taken || (given.to<double>() && given.to<double>() == taken.to<double>())) return {};
    return name;
}

// Lays the file's members over the encoded usual payment and decodes the result. decode() reports
// no error here, so the payment is encoded once more and compared with what was given, which shows
// a member that got lost or changed on the way.
Result<Payment> paymentFromFile(const Path& file, const Payment& usual) {
    Dictionary given = TRY(json::readDictionary(asText(TRY(readFile(file, paymentFileSizeMax)))));
    // JSON has no type for dates, so a text that parses as one becomes a Date before the merge.
    // Other text stays as it is, for firstUnread to judge.
    if (const auto date = Date::parse(given.get("date", ""))) given["date"] = *date;
    Dictionary fields = recordFields::encode(usual);
    fields.merge(given);
    // Set after the merge, so that the payment stays with the card named on the command line. A
    // file that names another pass is then refused, because its member no longer matches.
    fields["pass"] = usual.passUniqueID;
    const auto payment = recordFields::decode<Payment>(fields);
    if (const auto unread = firstUnread("", given, recordFields::encode(payment)))
        return cli::refusal("\"" + *unread +
                            "\" is unknown, or of another kind. docs/inside/wallet-links.md lists the fields.");
    if (payment.identifier.empty()) return cli::refusal("\"identifier\" is empty.");
    return payment;
}

// "42.00 USD at Corner Shop, declined". Money that comes in has a plus sign, as in the app.
std::string summaryOf(const Payment& payment) {
    // An amount that does not parse is left out together with its currency, as in "A transaction
    // at Corner Shop, declined".
    const auto amount = WalletDecimal::parse(payment.amount);
    std::string text =
        amount ? (payment.bringsMoney() ? "+" : "") + amount->text() + " " + payment.currencyCode : "A transaction";
    if (!payment.merchantName.empty()) text += " at " + payment.merchantName;
    if (payment.status == Payment::Status::declined) text += ", declined";
    if (payment.status == Payment::Status::refunded) text += ", refunded";
    // The names can come from a file, and the line goes to the terminal as well as into the
    // notification, so both get it without control characters.
    return withoutControlCharacters(text);
}

Result<void> announce(const Payment& payment, const WalletPass& card) {
    NotificationContent content{
        .title = withoutControlCharacters(card.notificationCenterTitle()),
        .body = summaryOf(payment),
        .categoryIdentifier = WalletTransactionNotificationCategory,
        .userInfo = {{WalletUserNotificationTransactionIdentifierContextKey, payment.identifier},
                     {WalletUserNotificationPassUniqueIdentifierContextKey, card.uniqueID},
                     {WalletTicketraBulletinPassUniqueIdentifierKey, card.uniqueID}},
        .threadIdentifier = card.uniqueID};
    if (!payment.questions.empty()) {
        // Just the first question shapes the notification, whatever number the payment carries.
        const std::uint64_t type = payment.questions[0].type;
        content.userInfo[WalletUserNotificationQuestionTypeContextKey] = type;
        if (WalletPaymentTransactionQuestion::isAboutFraud(type)) content.subtitle = "Was this you?";
    }
    const auto queue = Program::current().makeQueue("notifications");
    // Lives outside the callback, so that it is still there while the answer is awaited. It is
    // reset on the queue that it was made with, and sync() waits for that before the function goes
    // on.
    std::optional<UserNotificationCenter> center;
    const Result<void> posted = waitForAnswer(*queue, "the home process", [&](auto done) {
        center.emplace(WalletAppBundleIdentifier, queue).addNotificationRequest({payment.identifier, content}, done);
    });
    queue->sync([&] { center.reset(); });
    if (!posted) return cli::refusal("The transaction is recorded, but has no notification: " + posted.error().text);
    return {};
}

std::string linkTo(const Payment& payment) {
    return WalletTransactionDetailsSensitiveURL(payment.serviceIdentifier, payment.identifier);
}

}  // namespace

Result<void> walletAddCardCommand(const Path&, Arguments arguments) {
    const std::string kindName = takeOption(arguments, "--kind").value_or("credit");
    const std::optional<std::string> balance = takeOption(arguments, "--balance");
    const Arguments names = TRY(cli::operands(std::move(arguments)));
    // The search starts at the second name, so "pass" cannot be asked for. The position is still
    // counted from the start of the array: "peer" is at 2 and becomes the Kind of value 2.
    const auto named = std::find(passKindNames + 1, std::end(passKindNames), kindName);
    if (names.size() != 1 || named == std::end(passKindNames)) return cli::misuse();
    if (names[0].empty() || names[0].size() > cardNameSizeMax || !isUtf8(names[0]))
        return cli::misuse("that is no name for a card");
    const auto kind = static_cast<WalletPass::Kind>(named - passKindNames);
    if (balance && kind == WalletPass::Kind::credit) return cli::misuse("a credit card keeps no balance");
    cli::printLine(TRY(WalletStore().addPass(names[0], kind, balance.value_or("0"))).url());
    return {};
}

Result<void> walletPayCommand(const Path&, Arguments arguments) {
    const std::optional<std::string> file = takeOption(arguments, "--json"),
                                     merchant = takeOption(arguments, "--merchant");
    const bool declined = takeFlag(arguments, "--declined"), asks = takeFlag(arguments, "--ask");
    arguments = TRY(cli::operands(std::move(arguments)));
    // With --json just the card is named, and the options that describe a payment are misuse.
    // Without it a card, an amount and --merchant are all needed.
    if (file ? arguments.size() != 1 || merchant || declined || asks
             : arguments.size() != 2 || arguments[1].empty() || !merchant || !isUtf8(*merchant))
        return cli::misuse();

    const WalletPass card = TRY(cardNamed(arguments[0]));
    Device& device = Device::current();
    // The start for both ways. With a file these are defaults that its members may replace, apart
    // from the pass.
    Payment payment{.identifier = device.random.uuid().text(),
                    .serviceIdentifier = toHex(device.random.bytes(8)),
                    .passUniqueID = card.uniqueID,
                    .currencyCode = card.currencyCode,
                    .transactionDate = device.engine.wallTime()};
    if (file) {
        payment = TRY(paymentFromFile(*file, payment));
    } else {
        payment.amount = arguments[1];
        payment.merchantName = *merchant;
        if (card.kind == WalletPass::Kind::transit) payment.type = Payment::Type::transit;
        if (declined) payment.status = Payment::Status::declined;
        if (asks)
            payment.questions = {{WalletPaymentTransactionQuestion::wasItYou,
                                  {WalletPaymentTransactionAnswerYes, WalletPaymentTransactionAnswerNo}}};
    }
    TRY(WalletStore().addTransaction(payment));
    cli::printLine(linkTo(payment));
    return announce(payment, card);
}

Result<void> walletListCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const WalletStore store;
    TRY(store.passes());  // names a damaged file, which the library leaves out
    const std::vector<WalletPass> passes = TRY(WalletPassLibrary::sharedInstance()->load());
    if (passes.empty()) cli::printLine("The wallet is empty.");
    for (const WalletPass& pass : passes) {
        // A kind beyond the table is shown under the last name: 7 becomes 3 and prints "transit",
        // where a plain index would read past the end.
        const auto kind = std::min<std::size_t>(static_cast<std::size_t>(pass.kind), std::size(passKindNames) - 1);
        const std::string balance = pass.balance.empty() ? "" : ", " + pass.balance + " " + pass.currencyCode;
        cli::printLine(
            formatText("%s (%s%s)  %s", pass.localizedDescription, passKindNames[kind], balance, pass.url()));
        if (pass.type() != WalletPass::Type::payment) continue;
        for (const Payment& payment : TRY(store.transactionsOfPass(pass.uniqueID))) {
            cli::printLine(formatText("  %s  %s  %s", cli::localTime(payment.transactionDate), summaryOf(payment),
                                      linkTo(payment)));
            for (const WalletPaymentTransactionQuestion& question : payment.questions)
                cli::printLine(formatText("    question %d: %s", question.type,
                                          question.answer.empty() ? "not answered" : question.answer));
        }
    }
    return {};
}
