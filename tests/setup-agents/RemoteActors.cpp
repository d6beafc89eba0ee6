/*
 * Drives boxes, helpers and keyboards through random moves in one world and checks what must hold
 * whatever the order. Each move() takes one step, and look() can be called between steps to check
 * the screen. At the end takeAllAway() has to come before expectNothingLeft(), which expects no
 * prompts and no live keyboard session. counts_ records what really happened, so that a run in
 * which nothing took place can be noticed.
 */
#include "tests/setup-agents/RemoteActors.h"

#include <gmock/gmock.h>

#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

RemoteActors::RemoteActors(RemoteWorld& world, Random& random, std::map<std::string, int>& counts)
    : world_(world),
      random_(random),
      counts_(counts),
      remote_(world.simulate(world.agents, {"tv-remote"})),
      ownBox_(world.addOwnBox("Own Box")) {}

void RemoteActors::move() {
    constexpr std::array moves = {&RemoteActors::changeBoxes, &RemoteActors::serveAPrompt, &RemoteActors::useAHelper,
                                  &RemoteActors::type};
    (this->*moves[random_.below(moves.size())])();
}

void RemoteActors::changeBoxes() {
    // With just two names the moves keep meeting the same boxes, which brings on restarts, cancels
    // and repeated requests.
    const std::string name = oneIn(2) ? "Attic" : "Cellar";
    if (!boxes_.contains(name))
        boxes_.emplace(name, world_.askingBox(name, name));
    else if (oneIn(3))
        retire(name);
    else
        boxes_.at(name).type(oneIn(3) ? "cancel" : "again");
}

// Reads all the box has said before killing it. A password must end in the box's own name, such as
// "for Attic", so one that reached the wrong box fails here.
void RemoteActors::retire(const std::string& name) {
    for (const std::string& line : split(boxes_.at(name).said(), '\n')) {
        if (line.find("got no password") != line.npos) ++counts_["no password given"];
        if (line.find("got the user") == line.npos) continue;
        ++counts_["password given"];
        EXPECT_THAT(line, testing::EndsWith("\"for " + name + "\"."));
    }
    boxes_.extract(name).mapped().kill();
}

void RemoteActors::serveAPrompt() {
    // An empty map would leave nothing to draw from; with no boxes, changeBoxes() is certain to
    // add one.
    if (boxes_.empty()) changeBoxes();
    TalkingThing& box = std::next(boxes_.begin(), random_.below(boxes_.size()))->second;
    RemoteWorld::Helper opener = world_.addHelper(box.identifier);
    if (!oneIn(6)) opener.run([&](auto& helper) { helper.serverTryPIN(oneIn(8) ? "wrong" : box.pin()); });
    // One opener in four lives on, stored without a site, so useAHelper() can only kill it later.
    oneIn(4) ? helpers_.push_back({opener}) : opener.kill();

    for (const HeldCard& card : world_.agents.cards()) {
        if (card.mainController != picker) continue;
        // The site comes from the card itself and goes into the password, which lets retire() tell
        // whose card was answered.
        helpers_.push_back({world_.addHelper(), card.userInfo.get("urlStr", "")});
        if (!oneIn(3)) pick(helpers_.back());
    }
}

void RemoteActors::pick(Card& card) {
    // A refusal still carries the name and password, so the error alone makes the difference.
    const Error refusal = oneIn(2) ? SFStatusError(kSFStatusCancelled) : Error();
    card.helper.run([&](auto& helper) { helper.serverDidPickUsername("ada", "for " + card.site, refusal); });
}

void RemoteActors::useAHelper() {
    if (helpers_.empty()) return;
    const auto card = helpers_.begin() + random_.below(helpers_.size());
    // A card that picks stays in the list and may pick again later, even after its session has
    // ended.
    if (!card->site.empty() && !oneIn(3)) return pick(*card);
    card->helper.kill();
    helpers_.erase(card);
}

void RemoteActors::type() {
    if (!field_) return void(field_ = world_.addField(ownBox_));
    // field_ is emptied before the field is killed, so the next call opens a new one.
    if (oneIn(4)) return std::exchange(field_, std::nullopt)->kill();
    // Earlier keyboards are kept, as expectNothingLeft() looks at all of them.
    if (keyboards_.empty() || !keyboards_.back().running() || oneIn(2))
        keyboards_.push_back(world_.addKeyboard(world_.phone, ownBox_));
    RemoteWorld::Keyboard& keyboard = keyboards_.back();
    const std::string before = field_->object->text();
    keyboard.run([](TestKeyboard& typist) { typist.type("a"), typist.type("b"); });
    if (field_->object->text() == before) return;  // its session has ended, or is not yet open
    ++counts_["text typed"];
    EXPECT_EQ(field_->object->text(), before + "ab");
    // The keyboard must show the whole text of the field, not just its own two letters.
    EXPECT_EQ(keyboard.object->shown, before + "ab");
}

void RemoteActors::look() {
    int ofPasswords = 0;
    for (const Dictionary& prompt : world_.screen.notifications()) {
        const bool isAutoFill = prompt.get("userInfo", Dictionary()).get("af", false);
        ++counts_[isAutoFill ? "password prompt" : "keyboard prompt"];
        ofPasswords += isAutoFill;
    }
    // Keyboard prompts are only counted; the limit of one holds for password prompts and, below,
    // for picker cards.
    EXPECT_LE(ofPasswords, 1);
    EXPECT_LE(std::ranges::count(world_.agents.cards(), std::string(picker), &HeldCard::mainController), 1);
}

// The name is copied because retire() removes the map entry that owns it.
void RemoteActors::takeAllAway() {
    while (!boxes_.empty()) retire(std::string(boxes_.begin()->first));
    world_.cut(ownBox_);
}

void RemoteActors::expectNothingLeft() {
    EXPECT_THAT(world_.prompts(), testing::IsEmpty());
    for (const RemoteWorld::Keyboard& keyboard : keyboards_) {
        if (!keyboard.running()) continue;
        const auto isError = [](const std::string& event) { return event.starts_with("error"); };
        // Stops here on failure, so back() below is never called on an empty list. The error must
        // also be the last event: nothing may follow the end of a session.
        ASSERT_EQ(std::ranges::count_if(*keyboard.events, isError), 1);
        EXPECT_TRUE(isError(keyboard.events->back()));
    }
}
