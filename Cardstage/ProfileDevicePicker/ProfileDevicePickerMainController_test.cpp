/*
 * Plays the picker card on a simulated phone with virtual devices nearby, and checks both what the
 * user sees and what another program is told. The fixture subscribes to the notification before a
 * card is raised, so outcomes holds the error codes in the order of their arrival. A test raises
 * the card with pick, reads or taps its page, and compares the whole list at the end, which also
 * catches an outcome told twice.
 */
#include "Cardstage/ProfileDevicePicker/ProfileDevicePickerMainController.h"

#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/RadioFacts.h"
#include "tests/cards/CardWorld.h"
#include "vuvidir/SetupRequests.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

constexpr const char* pickerCard = "ProfileDevicePickerMainController";
const Bytes profile(200'000, 'p');

struct ProfilePicker : testing::Test, CardWorld {
    ProfilePicker() : CardWorld(profilePickerCards()) {
        phone.app.run([this] {
            phone.app.keep(DistributedCenter::current()->observe(
                kSFDeviceProfileNotification, [this](const DistributedNotification& notification) {
                    // No test expects 1, so a notification without an errorCode fails the
                    // comparison and cannot pass for the 0 of a success.
                    outcomes.push_back(notification.userInfo.get("errorCode", std::int64_t{1}));
                }));
        });
    }

    // With std::nullopt the profileData key is left out altogether. The time that passes here lets
    // the card reach its list, or its failure page, before the test looks.
    std::shared_ptr<TestAlert> pick(std::uint32_t flags, std::optional<Bytes> data = profile) {
        Dictionary userInfo{{"pickerFlags", flags}};
        if (data) userInfo["profileData"] = *data;
        const auto alert = raise(pickerCard, userInfo);
        world.advance(2500ms);
        return alert;
    }
    // Reads the topmost layer only and keeps the order on the screen, so a comparison with the
    // result checks the sorting too.
    std::vector<std::string> choices() {
        std::vector<std::string> titles;
        const screen::Screen shown = screen.look();
        for (const auto& page : shown.layers.back().scene.pages)
            for (const screen::Element* element : page.visible())
                if (element->kind == screen::kinds::button) titles.push_back(element->properties.get("text", ""));
        return titles;
    }
    void press(std::string_view button) {
        *screen.tap(button);
        world.advance(1s);
    }

    std::vector<std::int64_t> outcomes;
};

TEST_F(ProfilePicker, AChosenDeviceGetsTheProfile) {
    const SimulatedThing box = simulate(phone, {"tv-box", "--ready", "--name", "Kitchen 10"});
    simulate(phone, {"speaker", "--ready", "--name", "kitchen 9"});
    simulate(phone, {"home-audio", "--name", "Other"});
    world.advance(3s);
    // The flags are bits: 1 is a TV box, 2 a speaker, and 3 both. "kitchen 9" stands before
    // "Kitchen 10" because case is ignored and numbers count by value; the device called "Other"
    // is expected in none of the lists.
    const struct {
        std::uint32_t flags;
        const char* title;
        std::vector<std::string> choices;
    } cases[] = {{1, "Choose a TV box", {"Kitchen 10", "Cancel"}},
                 {2, "Choose a speaker", {"kitchen 9", "Cancel"}},
                 {3, "Choose a device", {"kitchen 9", "Kitchen 10", "Cancel"}}};
    for (const auto& c : cases) {
        pick(c.flags);
        EXPECT_TRUE(screen.shows(c.title)) << screen.text();
        EXPECT_EQ(choices(), c.choices);
        screen.savePage(c.title);
        // Two cancelled rounds give -6723 each, and the third, which picks the box, gives the
        // closing 0.
        press(c.flags == 3 ? "Kitchen 10" : "Cancel");
    }
    ASSERT_TRUE(waitFor("Profile installed"));
    screen.savePage("profile, installed");
    EXPECT_THAT(saidBy(box), HasSubstr("keeps a profile of 200000 bytes"));
    press("OK");
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_THAT(outcomes, ElementsAre(-6723, -6723, 0));
    EXPECT_EQ(controllersAlive(), 0u);
}

TEST_F(ProfilePicker, EveryFailureIsToldOnce) {
    pick(0);
    EXPECT_TRUE(screen.shows("No device found"));
    screen.savePage("profile, none");
    press("OK");
    const SimulatedThing box = simulate(phone, {"tv-box", "--ready", "--name", "Box"});
    world.advance(3s);

    // The missing profile does not keep the list from showing; the failure comes after the choice.
    pick(1, std::nullopt);
    press("Box");
    EXPECT_TRUE(screen.shows("(Error -6745)"));
    screen.savePage("profile, failed");
    press("OK");

    pick(1);
    // The box's main queue is blocked for 60 s, so it cannot answer and the card has to give up by
    // itself.
    box.program.run([] { Program::current().mainQueue->async([] { Semaphore().wait(60s); }); });  // it hangs
    press("Box");
    ASSERT_TRUE(waitFor("Profile not installed"));
    world.advance(60s);
    press("OK");

    // Four cards leave three outcomes: going home before a choice ends the card without a
    // notification.
    const auto left = pick(1);
    *screen.pressHomeButton();
    world.advance(2s);
    EXPECT_TRUE(left->hasEnded());
    EXPECT_THAT(outcomes, ElementsAre(-6727, -6745, testing::Lt(0)));
    EXPECT_EQ(controllersAlive(), 0u);
}

TEST_F(ProfilePicker, AScanThatDoesNotStartEndsToo) {
    // Without this daemon the scan cannot start, and the card must still end with the same -6727
    // as an empty search.
    phone.conveyd.kill();
    raise(pickerCard);
    EXPECT_TRUE(waitFor("No device found", 10s)) << screen.text();
    EXPECT_THAT(outcomes, ElementsAre(-6727));
}

}  // namespace
