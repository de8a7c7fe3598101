#include "engine/base/Log.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/script/Script.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/dealing/dialogue/DialogueManager.h"
#include "game/dealing/dialogue/DialogueScreen.h"
#include "game/dealing/screens/ResultControl.h"
#include "game/dealing/screens/SceneSwitch.h"

#include <gmock/gmock.h>

namespace game {

// Writes down what one of the two hears.
struct Ear : Component, ConversationListener {
    std::vector<std::string>* Heard = nullptr;
    std::function<void()> AtStart, AtEnd;

    void OnConversationStart(SceneObject& other) override { Hear("starts with", other, AtStart); }
    void OnConversationEnd(SceneObject& other) override { Hear("ends with", other, AtEnd); }
    void Hear(std::string_view what, const SceneObject& other, const std::function<void()>& then) {
        Heard->push_back(fmt::format("{}: {} {} {}", Name(), Dialogue::Title(), what, other.Name()));
        if (then) then();
    }
};
COMPONENT(Ear) {}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct StreetTalk : testing::Test {
    std::vector<std::string> heard;
    Stage stage;
    DialogueManager& manager = stage.Create("Dialogue Manager").Add<DialogueManager>();
    SceneObject& player = AddPerson("Player");
    SceneObject& other = AddPerson("Supplier");
    DialogueTrigger& trigger = other.Add<DialogueTrigger>();

    StreetTalk() {
        manager.conversations = Assets::Load<Conversations>("Dealing/Conversations");
        trigger.actor = player;
    }
    SceneObject& AddPerson(const std::string& name) {
        SceneObject& person = stage.Create(name);
        person.Add<Ear>().Heard = &heard;
        return person;
    }
    void Talk(const std::string& title) {
        trigger.conversation = title;
        trigger.Use();
    }
    void Answer(const std::string& words) {
        const std::vector<std::string> answers = manager.Answers();
        const auto isMeant = [&](const std::string& answer) { return answer.find(words) != std::string::npos; };
        const auto chosen = std::ranges::find_if(answers, isMeant);
        ASSERT_NE(chosen, answers.end()) << "\"" << words << "\" is not offered";
        manager.Choose(chosen - answers.begin());
    }
};

TEST_F(StreetTalk, BothHearOfItAndNothingElseStartsMeanwhile) {
    player.Get<Ear>()->AtStart = player.Get<Ear>()->AtEnd = [&] { Talk("BuyerConvo"); };
    Talk("OfferToDeal");
    trigger.Use();
    EXPECT_THAT(std::exchange(heard, {}),
                ElementsAre("Player: OfferToDeal starts with Supplier", "Supplier: OfferToDeal starts with Player"));
    Answer("hired");
    EXPECT_THAT(std::exchange(heard, {}),
                ElementsAre("Player: OfferToDeal ends with Supplier", "Supplier: OfferToDeal ends with Player"));
    EXPECT_TRUE(Dialogue::GetBool("EmployeeThisStaff"));  // outlives it
    EXPECT_EQ(Dialogue::Title(), "");

    // Who goes ends it, even while it is starting.
    other.Get<Ear>()->AtStart = [&] { DestroyNow(&player); };
    player.Get<Ear>()->AtStart = player.Get<Ear>()->AtEnd = nullptr;
    Talk("OfferToDeal");
    EXPECT_EQ(heard.back(), "Supplier: OfferToDeal ends with Player");
    EXPECT_FALSE(manager.IsRunning());
    trigger.Use();
    EXPECT_FALSE(manager.IsRunning());
}

TEST_F(StreetTalk, EndsWithTheLifeOfEitherOfTheTwo) {
    for (SceneObject* person : {&player, &other}) {
        person->Add<AttributeManager>().attributes = {Attribute("Health")};
        person->Add<MPHealth>();
    }
    for (SceneObject* victim : {&player, &other}) {
        Talk("OfferToDeal");
        EXPECT_TRUE(manager.IsRunning());
        victim->Get<MPHealth>()->ImmediateDeath();
        EXPECT_FALSE(manager.IsRunning());
        Talk("OfferToDeal");
        EXPECT_FALSE(manager.IsRunning());
        EventBus::RaiseOn(*victim, "OnRespawn");
    }
}

TEST_F(StreetTalk, IsOverWhenTheTimeIs) {
    SceneObject& result = stage.Create("Result");
    result.SetActive(false);
    result.Add<ResultControl2>();
    Talk("OfferToDeal");
    result.SetActive(true);
    EXPECT_FALSE(manager.IsRunning());
    Talk("BuyerConvo");
    EXPECT_FALSE(manager.IsRunning());
}

TEST_F(StreetTalk, SetsWhatItsAnswersSay) {
    const struct {
        std::string Title;
        std::vector<std::pair<std::string, int32_t>> Before;
        std::string Answer, Variable;
        int32_t After;
    } cases[] = {
        {"FirstFromSupplier", {{"Weed", -1}}, "Thirty bags", "Weed", 29},
        {"FirstFromSupplier", {}, "Thirty bags", "getDrugs", 1},
        {"FirstFromSupplier", {{"getDrugs", 1}}, "credit", "getDrugs", 0},
        {"CreditFromSupplier", {{"Weed", 0}}, "Thirty bags", "Weed", 30},
        {"MoreFromSupplier", {{"CanBuyDrugs", 1}, {"Weed", 4}}, "Thirty bags", "Weed", 34},
        {"MoreFromSupplier", {{"CanBuyDrugs", 0}, {"getDrugs", 1}}, "Say hi", "getDrugs", 0},
        {"OfferToDeal", {{"EmployeeThisStaff", 1}}, "fine", "EmployeeThisStaff", 0},
        {"AskForMore", {{"Weed", 12}}, "ten", "GiveMoreWeed", 10},
        {"AskForMore", {{"EmployeeThisStaff", 1}, {"GiveMoreWeed", 20}}, "last", "GiveMoreWeed", 0},
        {"SummonedConvo", {{"EmployeeThisStaff", 1}}, "corner", "EmployeeThisStaff", 0},
        {"BuyerConvo", {{"Weed", 3}}, "", "Weed", 3},
    };
    for (const auto& [title, before, answer, variable, after] : cases) {
        for (const auto& [name, value] : before) Dialogue::Set(name, value);
        Talk(title);
        Answer(answer);
        manager.Stop();
        EXPECT_EQ(Dialogue::GetInteger(variable), after) << title << ", " << answer;
    }
    Dialogue::Set("CanBuyDrugs", false);
    Dialogue::Set("Weed", 7);
    for (const auto& [title, offered] : {std::pair("MoreFromSupplier", 1u), {"AskForMore", 2u}}) {
        Talk(title);
        EXPECT_EQ(manager.Answers().size(), offered);
        manager.Stop();
    }
}

TEST_F(StreetTalk, AnEmployeeSpeaksOfHisTakingsOnlyWhenHeHasSome) {
    const std::set<std::string> handsOver{
        "Boss! Here's what I made. I'm nearly out, and people are getting polite. It's scary.",
        "You called, I ran. Here's the money. Please never make me run again.",
        "Boss. The till, as ordered. It's mostly coins, sorry."};
    for (const char* title : {"AskForMore", "SummonedConvo"}) {
        for (const int takings : {0, 30, 0, 10}) {
            Dialogue::Set("Takings", takings);
            Talk(title);
            EXPECT_EQ(handsOver.contains(manager.Line()), takings > 0) << manager.Line();
            manager.Stop();
        }
    }
}

TEST_F(StreetTalk, NamesOnlyLinesThatThereAre) {
    for (const Conversation& conversation : manager.conversations->conversations) {
        for (const DialogueLine& line : conversation.Lines) {
            for (const DialogueAnswer& answer : line.Answers) {
                EXPECT_TRUE(answer.Then.empty() || std::ranges::count(conversation.Lines, answer.Then, &DialogueLine::Name))
                    << conversation.Title << ": " << answer.Then;
            }
        }
    }
    const LogCapture log;
    Talk("Poetry");
    EXPECT_TRUE(log.Contains("there is no conversation \"Poetry\""));
}

TEST_F(StreetTalk, IsSeenWhilePeoplePassBeforeTheCamera) {
    SceneObject& eye = stage.Create("Camera");
    eye.Add<CameraDirector>();
    manager.camera = eye.Add<SceneCamera>();
    other.SetPosition({0, 0, 1.2f});
    SceneObject& stranger = stage.Create("Stranger");
    stranger.SetLayer(Layers::IndexOf("Character"));
    stranger.Add<CapsuleCollider>().SetHeight(1.8f);
    const MeshRenderer& figure = stranger.Add<MeshRenderer>();
    stranger.SetPosition({20, 0.9f, 0});
    Talk("OfferToDeal");
    const auto isShownAt = [&](const Vec3& place) {
        stranger.SetPosition({place.x, 0.9f, place.z});
        for (int frame = 0; frame < 60; ++frame) stage.Frame();
        return figure.Enabled();
    };
    for (const SceneObject* person : {&player, &other}) {
        EXPECT_FALSE(isShownAt((person->Position() + eye.Position()) / 2.0f));
        EXPECT_TRUE(isShownAt(person->Position() * 2.0f - eye.Position()));  // behind them
    }
    EXPECT_FALSE(isShownAt((player.Position() + eye.Position()) / 2.0f));
    manager.SetEnabled(false);
    EXPECT_TRUE(isShownAt(stranger.Position()));
}

TEST_F(StreetTalk, IsSeenWithNoHouseInThePictureThatStandsBesideTheCamera) {
    SceneObject& eye = stage.Create("Camera");
    eye.Add<CameraDirector>();
    manager.camera = eye.Add<SceneCamera>();
    other.SetPosition({0, 0, 1.8f});
    SceneObject& house = stage.Create("House");
    house.Add<BoxCollider>().SetSize({4, 6, 2});
    for (const float side : {1.0f, -1.0f}) {
        eye.SetPosition({3 * side, 1.6f, 0.9f});
        house.SetPosition({3.8f * side, 0, 2.3f});
        Talk("OfferToDeal");
        for (int frame = 0; frame < 60; ++frame) stage.Frame();
        const Vec3 corner = manager.camera->ToViewport({1.8f * side, 1.2f, 1.3f});
        EXPECT_TRUE(corner.z < 0 || std::abs(corner.x - 0.5f) > 0.45f) << corner.x;
        manager.Stop();
        for (int frame = 0; frame < 60; ++frame) stage.Frame();
    }
}

TEST_F(StreetTalk, IsAnsweredByMouseAndKeys) {
    manager.Owner().Add<DialogueScreen>();
    stage.Frame();
    Talk("FirstFromSupplier");
    Script script(
        "talk",
        "see \"New face\"\nclick \"1. Thirty bags. I'm good for it.\"\nsee \"That's what the last one said\"\nwait 0.8\npress 1\ngone \"The supplier\"\nwait 1");
    EXPECT_TRUE(script.Run([&] { stage.Frame(); }));
    EXPECT_TRUE(Dialogue::GetBool("getDrugs") && Attention::IsFree());
    Talk("FirstFromSupplier");
    Script arrows(
        "talk",
        "wait 0.8\npress Down\npress Down\npress Return\nsee \"An honest man\"\nwait 0.8\npress Return\ngone \"The supplier\"");
    EXPECT_TRUE(arrows.Run([&] { stage.Frame(); }));
}

TEST_F(StreetTalk, TakesNoAnswerFromWhoStillTapsTheKeyOfTheLastOne) {
    manager.Owner().Add<DialogueScreen>();
    stage.Frame();
    const auto play = [&](const char* lines) { EXPECT_TRUE(Script("tap", lines).Run([&] { stage.Frame(); })) << lines; };
    const char *taps = "press 1\nwait 0.4\npress Return\nwait 0.4\npress 1\nwait 0.4\npress 1", *rests = "wait 0.8";
    Talk("BuyerConvo");
    play(rests);
    play("press 1");
    EXPECT_FALSE(manager.IsRunning());
    Talk("OfferToDeal");
    play(taps);
    EXPECT_TRUE(manager.IsRunning());
    play(rests);
    play("press 1");
    EXPECT_TRUE(Dialogue::GetBool("EmployeeThisStaff"));
    Talk("OfferToDeal");
    for (int i = 0; i < 2; ++i) play(taps);
    EXPECT_FALSE(manager.IsRunning()) << "he has had two seconds to read it";
    play(taps);
    EXPECT_FALSE(Attention::IsFree()) << "1 would draw the pistol";
    play(rests);
    EXPECT_TRUE(Attention::IsFree());
}

TEST_F(StreetTalk, WaitsForTheAnswerToAQuestion) {
    manager.Owner().Add<DialogueScreen>();
    SceneSwitch& question = stage.Create("Way out").Add<SceneSwitch>();
    const auto play = [&](const char* lines) { EXPECT_TRUE(Script("leave", lines).Run([&] { stage.Frame(); })) << lines; };
    play("press Escape\nsee \"Leave the street?\"");
    Talk("BuyerConvo");
    EXPECT_FALSE(manager.IsRunning());
    play("press Escape\ngone \"Leave the street?\"");
    EXPECT_FALSE(question.IsShown());
    Talk("BuyerConvo");
    EXPECT_TRUE(manager.IsRunning());
    play("press Escape");
    Talk("BuyerConvo");
    play("press Escape\nsee \"Leave the street?\"");
}

}  // namespace
}  // namespace game
