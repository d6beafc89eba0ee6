/*
 * Gets a page from the account server or from given bytes, makes a sheet of text and buttons from
 * it and presents that over the host. load() asks the delegate, sends the request and is called
 * again by follow() for a redirect. Both ways end in present(), run by finishLater() on the main
 * queue, which then tells the delegate the outcome. Answers, last steps and button presses are all
 * guarded by one lifetime, so resetting it drops them together.
 */
#include "platform/serverui/ServerPageController.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/ui/Node.h"
#include "platform/ui/Pagebook.h"

namespace {

constexpr int redirectsMax = 10;

// These two statuses require the same method and body at the new address. After 301, 302 or 303 a
// plain GET follows, and 304 to 306 count as final answers.
bool keepsRequest(int status) { return status == 307 || status == 308; }
bool isRedirect(int status) { return (status >= 301 && status <= 303) || keepsRequest(status); }

}  // namespace

ServerPageController::Sheet::Sheet(ui::Page page, const ServerPage& content) : ViewController(std::move(page)) {
    // The parameter hides the member of the same name and has already been moved from, hence
    // this->page here and below.
    ui::Label(this->page, "titleLabel").setText(content.title);
    for (const std::string& paragraph : content.paragraphs) {
        const auto label = ui::View::make(screen::kinds::text).as<ui::Label>();
        label.setText(paragraph);
        label.set("style", "leading");
        this->page.section(screen::kinds::content).addSubview(label);
    }
}

void ServerPageController::Sheet::addButton(std::string outlet, std::string title, ButtonStyle style, Task pressed) {
    const auto button = ui::View::make(screen::kinds::button).as<ui::Button>();
    // The same name serves as outlet, action and event, which ties a press to its task. It is
    // moved only in its last use.
    button.node()->outlets = {outlet};
    button.setTitle(std::move(title));
    button.set("style", style == ButtonStyle::done ? "strong" : "plain");
    button.setAction(outlet);
    page.section(screen::kinds::buttons).addSubview(button);
    page.on(std::move(outlet), std::move(pressed));
}

void ServerPageController::Sheet::showProgressInPlaceOfButtons() const {
    const ui::View buttons = page.section(screen::kinds::buttons);
    // The progress view is added after this loop, or it would be hidden with the buttons.
    for (const auto& button : buttons.node()->children) ui::View(button).setHidden(true);
    buttons.addSubview(ui::View::make(screen::kinds::progress));
}

void ServerPageController::Sheet::dismiss(ui::Animated animated) {
    dismissed_ = true;
    dismissViewController(animated);
}

// A drag of the host's card may have delayed the presentation beyond the dismissal.
void ServerPageController::Sheet::viewDidAppear() {
    if (dismissed_) dismissViewController(ui::Animated::no);
}

void ServerPageController::setHandlerForElementName(std::string name, ElementHandler handler) {
    handlers_.emplace_back(std::move(name), std::move(handler));
}

void ServerPageController::load(const HttpClientRequest& request, int redirects) {
    // What the delegate adds is for this address only.
    HttpClientRequest sent = request;
    // The refusal is reported through the queue, so that the delegate does not hear of the end
    // inside the call that began the load.
    if (!delegate_.shouldLoadRequest(sent)) return finishLater([] { return makeUrlError(urlError::cancelled); });

    const auto answered = [=, this](const Result<AccountServerAnswer>& answer) {
        if (!answer) return delegate_.didFinishLoadWithError(answer.error());
        if (isRedirect(answer->status)) {
            // A redirect that is followed reports nothing here: the new load takes over the duty
            // to report.
            if (const auto followed = follow(request, *answer, redirects); !followed)
                delegate_.didFinishLoadWithError(followed.error());
            return;
        }
        finishLater([=, this]() -> Result<void> {
            TRY(answer->check());
            return present(answer->body, request.url);
        });
    };
    sendToAccountServer(Program::current().mainQueue, std::move(sent), Connectivity::required,
                        lifetime_.guard(answered));
}

Result<void> ServerPageController::follow(HttpClientRequest request, const AccountServerAnswer& redirect,
                                          int redirects) {
    // A relative location is resolved against the address that has just answered.
    const std::optional<HttpUrl> next = request.url.resolving(redirect.location);
    // The count starts at 0 and covers the redirects already followed, so the tenth is followed
    // with a count of 9 and the eleventh is refused.
    if (!next || redirects == redirectsMax || (next->scheme == HttpUrl::Scheme::http && !allowsPlainText))
        return posixError(posix::badMessage, "the redirect cannot be followed");
    // This drops the body and headers along with the method: a POST answered with 302 goes on as a
    // bare GET, while with 307 it is repeated in full.
    if (!keepsRequest(redirect.status)) request = {.method = "GET"};
    request.url = *next;
    load(request, redirects + 1);
    return {};
}

void ServerPageController::loadData(Bytes xml) {
    // This drops the answer to a load under way and also disables the buttons of a sheet still
    // shown, whose presses have the same guard. It must come before finishLater(), which takes a
    // new guard.
    lifetime_.reset();
    finishLater([this, xml = std::move(xml)] { return present(xml, {}); });
}

void ServerPageController::finishLater(std::function<Result<void>()> lastStep) {
    Program::current().mainQueue->async(lifetime_.guard([this, lastStep = std::move(lastStep)] {
        const Result<void> done = lastStep();
        // An empty error tells the delegate of success.
        delegate_.didFinishLoadWithError(done ? Error() : done.error());
    }));
}

Result<void> ServerPageController::present(ByteView xml, const std::optional<HttpUrl>& baseURL) {
    const ServerPage content = TRY(ServerPage::parse(xml));
    const auto sheet = ui::Pagebook("ServerPage", ui::Bundle::named("UI")).instantiate<Sheet>("Document", content);
    // The loop goes over the handlers, so buttons appear in the order of registration, whatever
    // the page's own order. An error here returns before the sheet now shown is touched.
    for (const auto& entry : handlers_) {
        const auto element = std::ranges::find(content.elements, entry.first, &ServerPage::Element::name);
        if (element == content.elements.end()) {
            // Only a page from a server has a base address. One from bytes may lack an element,
            // and its button is left out.
            if (baseURL) return posixError(posix::badMessage, "the page has no element " + entry.first);
            continue;
        }
        const auto style = &entry == &handlers_.front() ? Sheet::ButtonStyle::done : Sheet::ButtonStyle::plain;
        // The press holds its own copy of the client information, since the parsed page is gone
        // when this method returns.
        sheet->addButton(element->name, element->label, style,
                         lifetime_.guard(std::bind_front(entry.second, ObjectModel{element->clientInfo, baseURL})));
    }

    const auto host = host_.lock();
    // Without a host in a window nothing is presented and an older sheet stays, yet the load
    // counts as a success.
    if (!host || !host->isInWindow()) return {};
    dismissObjectModels(ui::Animated::no);
    sheet_ = sheet;
    delegate_.willPresent(*sheet);
    host->presentViewController(sheet, ui::Animated::yes);
    return {};
}

void ServerPageController::showProgressInPlaceOfElements() const {
    if (sheet_) sheet_->showProgressInPlaceOfButtons();
}

void ServerPageController::dismissObjectModels(ui::Animated animated) {
    // The member is emptied before the dismissal, so a further call finds no sheet and does
    // nothing.
    if (const auto sheet = std::exchange(sheet_, nullptr)) sheet->dismiss(animated);
}
