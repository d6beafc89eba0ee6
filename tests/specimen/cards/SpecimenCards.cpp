/*
 * Builds test cards on the card kit and lists them by class name. SpecimenCard leads through its
 * pages one by one: a step page does not know what follows, but gets a Task that shows the next
 * page and runs it when it is finished. The card itself decides the order and takes its choices
 * from the user info. The pages between the start and the result, apart from the room picker,
 * share StepPage, which asks before it lets the user leave.
 */
#include "tests/specimen/cards/SpecimenCards.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGBattery.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "Cardstage/kit/CSGTextAnimator.h"
#include "Cardstage/kit/PickerPage.h"
#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/plugins/Resources.h"
#include "platform/queues/Program.h"
#include "platform/ui/AlertController.h"
#include "platform/values/Text.h"

namespace {

constexpr Log specimen_log{"Specimen"};

// Status 0 has its own row, and so has 301000, whose button leads to the Wi-Fi settings. The row
// without statuses comes last, for outcomes that the others do not list.
std::vector<ResultRow> results() {
    return {
        {.statuses = {0}, .image = ResultPage::successSign()},
        {.statuses = {301000},
         .title = "NO_WIFI_TITLE",
         .info = "NO_WIFI_INFO",
         .button = "NO_WIFI_BUTTON",
         .image = ui::Image::named("WiFi").asAppIcon(),
         .reason = CSGDismissReasonOpenWiFiSettings,
         .opens = "settings:page=WIFI"},
        {.title = "FAILED_TITLE",
         .info = "FAILED_INFO",
         .button = "OK_BUTTON_TITLE",
         .image = ResultPage::failureSign()},
    };
}

class SpecimenStartPage final : public StartPage {
public:
    SpecimenStartPage(ui::Page page, Task began)
        : StartPage(std::move(page), {.whenSetupStartsElsewhere = CSGDismissReasonSetupStartedElsewhere}),
          began_(std::move(began)) {}

private:
    void start() override { began_(); }

    const Task began_;
};

// Once the work has begun, leaving asks first.
class StepPage : public CSGBaseViewController {
public:
    // The member is named through this, because the parameter page hides it and has already been
    // moved from.
    StepPage(ui::Page page, Task next) : CSGBaseViewController(std::move(page), "Step"), next_(std::move(next)) {
        this->page.on("handleNextButton", next_);
    }

    void dismissWithType(CSGDismissReason reason, Task) override {
        // Just the alert's leave button reaches the base class, and it names that class outright;
        // a plain call would come back here and ask again.
        const auto leave = guard([=, this] { CSGBaseViewController::dismissWithType(reason); });
        presentViewController(
            ui::makeAlert(CSGLocalizedString("LEAVE_TITLE"), CSGLocalizedString("LEAVE_MESSAGE"),
                          {{CSGLocalizedString("LEAVE_BUTTON"), leave},
                           {CSGLocalizedString("CANCEL"), {}, ui::AlertAction::Style::cancel, /*preferred=*/true}}),
            ui::Animated::yes);
    }

protected:
    const Task next_;
};

class CodePage final : public StepPage {
public:
    using StepPage::StepPage;

    void viewWillAppear() override {
        StepPage::viewWillAppear();
        page.setFirstResponder(code_);
        // The fourth character starts the check, without a button. A wrong code empties the field,
        // and a length of 0 then starts no second check.
        code_.onChange([this] {
            if (code_.text().size() == 4) check();
        });
    }

private:
    void check() {
        if (code_.text() == CSGTestPIN()) return next_();
        code_.setText("");
        code_.shake();
        infoLabel_.setText(CSGLocalizedString("CODE_WRONG"));
        infoLabel_.setTextColor(ui::Color::red);
    }

    const ui::TextField code_{page, "codeField"};
    const ui::Label infoLabel_{page, "infoLabel"};
};

class NamePage final : public StepPage {
public:
    using StepPage::StepPage;

    void viewWillAppear() override {
        StepPage::viewWillAppear();
        page.setFirstResponder({page, "nameField"});
    }
};

class BatteriesPage final : public StepPage {
public:
    BatteriesPage(ui::Page page, Task next) : StepPage(std::move(page), std::move(next)) {
        // The sign and the size of a level are passed apart: left gives true and 0.8, right gives
        // false and 0.12, and case gives false and 1.0.
        for (const auto& [part, level] : {std::pair{"left", 0.8}, {"right", -0.12}, {"case", -1.0}}) {
            const auto view = [this, prefix = std::string(part)](const char* name) {
                return this->page.outlet(prefix + name);
            };
            CSGUpdateBatteryViews(view("Level").as<ui::ImageView>(), view("Shell").as<ui::ImageView>(),
                                  view("Label").as<ui::Label>(), view("Charge").as<ui::ImageView>(), level > 0,
                                  std::abs(level));
        }
    }
};

class ServicesPage final : public StepPage {
public:
    ServicesPage(ui::Page page, Task next) : StepPage(std::move(page), std::move(next)) {
        const std::string account = "ada@example.com", text = CSGLocalizedStringWithFormat("SERVICES_INFO", account);
        // find() counts bytes, but the range starts at a code point, so the text before the
        // account is converted and counted again. With "Für " in front, the account would start at
        // byte 5 but code point 4. The account itself is ASCII, where both counts agree.
        const std::size_t start = toCodePoints(text.substr(0, text.find(account))).size();
        ui::Label(this->page, "infoLabel")
            .setAttributedText({text, {{start, account.size(), {}, ui::Font{.bold = true}}}});
        this->page.on("handleAboutLink", [this] { showAbout(); });
    }

private:
    void showAbout() {
        const auto about = ui::Pagebook("Specimen").instantiate<ui::ViewController>("About");
        // The handler belongs to the page it closes, so it holds a plain pointer; a shared one
        // would keep the page alive through itself.
        about->page.on("handleDoneButton", [page = about.get()] { page->dismissViewController(ui::Animated::yes); });
        presentViewController(about, ui::Animated::yes);
    }
};

class WorkingPage final : public StepPage {
public:
    using StepPage::StepPage;

    void viewWillAppear() override {
        StepPage::viewWillAppear();
        words_.label1 = {page, "words1"};
        words_.label2 = {page, "words2"};
        words_.label1.setFont({});
        words_.setText(CSGLocalizedString("WORKING_WORDS"));
        words_.setDisplayEndIndex(words_.text().size());
        ui::animate(
            {2s}, [&] { ui::Bar(page, "bar").setProgress(0.6); }, guard(next_));
    }

private:
    CSGTextAnimator words_;
};

class SpecimenCard final : public CSGBaseMainController {
public:
    SpecimenCard() : CSGBaseMainController({.log = specimen_log, .pagebook = "Specimen", .name = "Specimen"}) {}

private:
    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<SpecimenStartPage>(ui::Pagebook::startPage, guard([this] { connect(); }));
    }

    void willDismiss(CSGDismissReason reason) override { specimen_log.info("Dismissing with reason %d", reason); }

    void connect() {
        // Stays in force until showResult() takes it back. After the code page, a hasRoom that is
        // missing or 0 leads through the room picker, and any other value straight to the name.
        setIdleTimerDisabled(true);
        Program::current().mainQueue->after(
            500ms, step<CodePage>("Code", guard([this] { userInfo.get("hasRoom", 0) ? askForName() : askForRoom(); })));
    }

    void askForName() {
        // Steps are nested from the back, since each needs its successor: Name, Batteries,
        // Services, Working, then the result. Building them shows nothing; the call at the end
        // shows the name page.
        const Task working = step<WorkingPage>("Working", guard([this] { showResult(); }));
        step<NamePage>("Name", step<BatteriesPage>("Batteries", step<ServicesPage>("Services", working)))();
    }

    void askForRoom() {
        const auto picker = pageNamed<PickerPage>("Room", "RoomPicker");
        picker->prompt({"Bedroom", "Dining Room", "Kitchen", "Living Room", "Office", "Porch", "Workshop"}, 2,
                       [this](std::size_t row) {
                           specimen_log.info("Room %zu", row);
                           askForName();
                       });
        show(picker);
    }

    void showResult() {
        setIdleTimerDisabled(false);
        const auto done = pageNamed<ResultPage>("Done", results(), ProblemReport{"Specimen failed", "Specimen & Co"});
        done->setStatus(userInfo.get("status", 0));
        show(done);
    }

    // The page is made when the Task runs, not when step() is called, so a repeated run gets a new
    // page. identifier is kept as a bare pointer and must outlive the Task, as string literals do.
    template <class Page>
    Task step(const char* identifier, Task next) {
        return guard([=, this] { show(pageNamed<Page>(identifier, next)); });
    }
};

class BrokenCard final : public CSGBaseMainController {
public:
    BrokenCard() : CSGBaseMainController({.log = specimen_log}) {}

private:
    // Overrides start() and opens its own page file from the specimen folder, so it names no
    // pagebook to the base class.
    void start() override {
        const ui::Pagebook pagebook("Broken", std::make_shared<ui::Bundle>(resourcesFolder() / "specimen"));
        presentViewController(pagebook.instantiate<StartPage>("Start"), ui::Animated::yes);
    }
};

}  // namespace

ui::CardClasses specimenCardClasses() {
    return {ui::CardClasses::row<SpecimenCard>("SpecimenCard"), ui::CardClasses::row<BrokenCard>("BrokenCard")};
}
