/*
 * Drives a Window inside a test program and checks what reaches its stage and which calls its
 * controllers hear. The fixture shows a root Talker, whose appearance and keyboard calls go to one
 * list, events, together with the completions made by note(). Each run() carries out a task as the
 * program and lets the world settle, so updates have arrived when it returns; animations need
 * world.advance() to finish. RecordingStage keeps the updates and the scene they add up to.
 */
#include "platform/ui/Window.h"

#include <gmock/gmock.h>

#include "platform/testing/TestWorld.h"
#include "platform/ui/AlertController.h"
#include "platform/ui/Feedback.h"
#include "platform/ui/NavigationController.h"
#include "platform/ui/Node.h"

namespace {

using testing::ElementsAre;
using ui::Animated;
using Kind = screen::Action::Kind;
using Events = std::vector<std::string>;

struct RecordingStage : screen::Stage {
    void show(screen::Update update) override {
        scene.apply(update);
        updates.push_back(std::move(update));
    }
    void fail(Error cause) override { error = std::move(cause); }

    screen::Scene scene;
    std::vector<screen::Update> updates;
    Error error;
};

// A page with one field, which tells of its appearance calls.
struct Talker : ui::ViewController {
    Talker(const char* name, Events& events) : ViewController(ui::Page(name)), events(events) {
        page.section(screen::kinds::content).addSubview(field);
    }
    void viewWillAppear() override { say("will appear"); }
    void viewDidAppear() override { say("appeared"); }
    void viewWillDisappear() override { say("will go"); }
    void viewDidDisappear() override { say("went"); }
    void keyboardWillChange(const ui::Rect& frame, const ui::Motion&) override {
        say("keyboard at " + std::to_string(static_cast<int>(frame.y)));
    }
    void say(const std::string& what) { events.push_back(page.identifier() + " " + what); }

    const ui::TextField field = ui::View::make(screen::kinds::field).as<ui::TextField>();
    Events& events;
};

struct Windows : testing::Test {
    Windows() {
        run([&] {
            root = std::make_shared<Talker>("root", events);
            window = &app.keep(ui::Window(root, stage));
            window->appear();
        });
        // Drops what the root said on appearing, so that tests begin with an empty list.
        events.clear();
    }
    ~Windows() override {
        run([&] { root = nullptr; });
    }

    void run(const Task& task) {
        app.run(task);
        world.settle();
    }
    void act(Kind kind, const ui::View& view, std::string text = {}) {
        run([&] { window->handle({kind, view.node()->id, 0, text}); });
    }
    Task note(const char* what) {
        return [=, this] { events.push_back(what); };
    }
    std::shared_ptr<Talker> talker(const char* name) { return std::make_shared<Talker>(name, events); }
    // Empties the list, so that each expectation covers only what came since the one before.
    Events take() { return std::exchange(events, {}); }
    Events pages() const {
        Events names;
        for (const screen::Element& page : stage->scene.pages) names.push_back(page.properties.get("identifier", ""));
        return names;
    }

    // Comes before the world, and so is destroyed after it: controllers in the program write here
    // by reference.
    Events events;
    const std::shared_ptr<RecordingStage> stage = std::make_shared<RecordingStage>();
    TestWorld world;
    TestProgram& app = world.addDevice().client();
    std::shared_ptr<Talker> root;
    ui::Window* window = nullptr;
};

TEST_F(Windows, TheChangesOfATurnTravelTogetherWithTheirHints) {
    stage->updates.clear();
    run([&] {
        root->field.setText("first");
        root->field.setText("second");
        root->field.setAlpha(0);
        ui::animate(
            {1s, 500ms}, [&] { root->field.setAlpha(1); }, note("faded"));
        ui::playSound("Chime", note("heard"));
    });
    ASSERT_EQ(stage->updates.size(), 1u);
    const screen::Update& update = stage->updates[0];
    EXPECT_TRUE(update.pages.empty());
    // The text set first never travels, and the alpha of 0 shows only as the animation's start.
    // The animated change is last, as Window::send() appends it after the plain ones.
    ASSERT_EQ(update.changes.size(), 2u);
    EXPECT_EQ(update.changes[0].value, "second");
    EXPECT_EQ(update.changes[1].value, 1.0);
    EXPECT_EQ(update.changes[1].animation->from, 0.0);

    // The animation's two times add up to 1500 ms, so one short of that only the sound has ended.
    world.advance(1499ms);
    EXPECT_THAT(take(), ElementsAre("heard"));
    world.advance(1ms);
    EXPECT_THAT(take(), ElementsAre("faded"));
    EXPECT_EQ(stage->updates.size(), 1u);
}

TEST_F(Windows, ANavigationStackIsOnePageThatItsPresenterKeepsAlive) {
    std::weak_ptr<ui::NavigationController> weak;
    run([&] {
        const auto navigation = std::make_shared<ui::NavigationController>();
        navigation->pushViewController(talker("a"), Animated::no);
        root->presentViewController(navigation, Animated::yes, note("presented"));
        // Only a weak hold is left outside, so the presenter alone keeps the navigation controller
        // alive until the dismissal.
        weak = navigation;
    });
    EXPECT_THAT(take(), ElementsAre("a will appear"));
    const screen::ElementId sheet = stage->scene.top()->id;
    world.advance(350ms);
    EXPECT_THAT(take(), ElementsAre("a appeared", "presented"));

    run([&] {
        weak.lock()->pushViewController(talker("b"), Animated::no);
        // Checked inside the turn: the "will" calls come during the push, the others after it.
        EXPECT_THAT(take(), ElementsAre("a will go", "b will appear"));
    });
    EXPECT_THAT(take(), ElementsAre("a went", "b appeared"));
    EXPECT_THAT(pages(), ElementsAre("root", "b"));
    // Window::describe() gives the page the id of the navigation controller's view, so b takes a's
    // place under the same one.
    EXPECT_EQ(stage->scene.top()->id, sheet);

    run([&] { weak.lock()->popToViewController(weak.lock()->viewControllers()[0], Animated::no); });
    EXPECT_THAT(take(), ElementsAre("b will go", "a will appear", "b went", "a appeared"));

    // The second call meets a dismissal under way. The page goes away once, and both completions
    // come in the order of the calls.
    run([&] {
        weak.lock()->topViewController()->dismissViewController(Animated::yes, note("one"));
        weak.lock()->dismissViewController(Animated::no, note("two"));
    });
    world.advance(350ms);
    EXPECT_THAT(take(), ElementsAre("a will go", "a went", "one", "two"));
    EXPECT_THAT(pages(), ElementsAre("root"));
    EXPECT_TRUE(weak.expired());
}

TEST_F(Windows, CompletionsComeOnceAlsoWhenTheWindowGoesFirst) {
    run([&] {
        root->presentViewController(talker("a"), Animated::yes, note("a presented"));
        root->presentViewController(talker("b"), Animated::yes, note("b presented"));
    });
    EXPECT_THAT(pages(), ElementsAre("root", "a", "b"));
    take();
    // Both presentations are cut short. They end from the top down, each with its completion,
    // between the root's two calls; c hears nothing, but its completion still comes.
    run([&] {
        window->disappear();
        root->presentViewController(talker("c"), Animated::yes, note("too late"));
    });
    world.advance(1s);
    EXPECT_THAT(take(), ElementsAre("root will go", "b will go", "b went", "b presented", "a will go", "a went",
                                    "a presented", "root went", "too late"));
}

TEST_F(Windows, AnAlertAnswersOnceAfterItHasGone) {
    std::shared_ptr<ui::ViewController> alert;
    run([&] {
        root->presentViewController(alert = ui::makeAlert("Sure?", "", {{"Yes", note("yes")}, {"No", note("no")}}),
                                    Animated::yes);
    });
    const auto buttons = alert->page.section(screen::kinds::buttons).node()->children;
    act(Kind::tap, ui::View(buttons[1]));
    // The first tap starts the dismissal, and Window::handle() passes over a leaving sheet, so
    // this one must not answer as well.
    act(Kind::tap, ui::View(buttons[0]));
    EXPECT_THAT(take(), ElementsAre());
    world.advance(1s);
    EXPECT_THAT(take(), ElementsAre("no"));
    EXPECT_THAT(pages(), ElementsAre("root"));
}

TEST_F(Windows, AnAlertBeginsWithThePreferredAnswerAndEndsWithTheWayOut) {
    using Style = ui::AlertAction::Style;
    std::string titles;
    run([&] {
        const ui::AlertAction stay{"Stay", {}, Style::cancel, /*preferred=*/true},
            leave{"Leave", {}, Style::destructive}, no{"No", {}, Style::cancel}, yes{"Yes"};
        // In the first pair Stay is both cancel and preferred, and preferred decides: it comes
        // first. In the second No is only cancel, so it goes last.
        for (const auto& actions : {std::vector{leave, stay}, {no, yes}}) {
            const auto alert = ui::makeAlert("?", "", actions);
            for (const auto& button : alert->page.section(screen::kinds::buttons).node()->children)
                titles += ui::Button(button).title() + " ";
        }
    });
    EXPECT_EQ(titles, "Stay Leave Yes No ");
}

TEST_F(Windows, AFieldTakesWhatFitsAndBringsTheKeyboard) {
    run([&] {
        root->field.setLength(3);
        root->field.onChange([&] { events.push_back(root->field.text()); });
        root->field.setKeyboard(ui::TextField::Keyboard::digits);
    });
    act(Kind::focus, root->field);
    act(Kind::type, root->field, "é");
    // Of this text the é is dropped and the last digit is turned into a plain 2, giving "1-2".
    // That fills the three places, so "345" and "6" change nothing and make no event.
    act(Kind::type, root->field, "é1-٢");
    act(Kind::type, root->field, "345");
    act(Kind::type, root->field, "6");
    act(Kind::backspace, root->field);
    // From here keys go to these handlers instead of the text, so the 7 makes no change event.
    run([&] { root->field.setKeyInput([&](auto text) { events.push_back("key " + text); }, note("delete")); });
    act(Kind::type, root->field, "7");
    act(Kind::backspace, root->field);
    run([&] { root->page.resignFirstResponder(); });
    EXPECT_THAT(take(), ElementsAre("root keyboard at 604", "1-2", "1-", "key 7", "delete", "root keyboard at 820"));
}

TEST_F(Windows, AnActionWithoutAHandlerEndsTheLayer) {
    // The fault is found by Window::send() when the turn ends; it reports to the stage and sends
    // no more.
    run([&] { root->field.setAction("handleNothing"); });
    EXPECT_EQ(stage->error.text, "root.json: nobody handles the action handleNothing");
}

}  // namespace
