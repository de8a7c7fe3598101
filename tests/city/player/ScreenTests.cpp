#include "Hands.h"
#include "city/core/WorldInteractView.h"
#include "city/player/FPSDisplay.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "engine/base/Log.h"
#include "engine/scene/Injection.h"
#include "engine/ui/Controls.h"

namespace city {
namespace {

struct PlayerScreen : Hands {
    PlayerScreen() {
        for (const WeaponType type : {WeaponType::Revolver, WeaponType::TommyGun}) {
            auto& weapon = stage.CreateTemplate("Weapon").Add<Weapon>();
            weapon.weaponType = type;
            weapon.maxAmmo = 6;
            weapons.prefabData.Set(type, weapon);
        }
        session.InitSpawnConfig(PlayerSpawnDataConfig(), weapons, /*force=*/true);
        Services& services = stage.GetServices();
        services.Bind<IInputSettings>(desktop);
        services.Bind<IKeyboardInputManager>(stage.Create("Keys").Add<KeyboardInputManager>());
        services.Bind<PlayerActorTracker>(tracker);
        services.Bind<PlayerSession>(session);
        services.Bind<WeaponFactory>(weapons);
        screen = stage.Create("Screen").Add<UIManagerCity>();
        Frames();
    }

    void Press(Key key) {
        input.Press(key);
        Frames();
        input.Release(key);
        Frames();
    }
    SceneObject& AddActor(PlayerActorType type) {
        SceneObject& actor = stage.Create("Actor");
        actor.Add<PlayerActor>().actorType = type;
        return actor;
    }
    NpcWeaponHolder& AddPlayer() {
        SceneObject& player = AddActor(PlayerActorType::Npc);
        player.SetActive(false);
        auto& holder = player.Add<NpcWeaponHolder>();
        holder.weaponAnchor = player;
        player.SetActive(true);
        holder.Initialize(&weapons, /*bulletFactory=*/nullptr, /*soundPlayer=*/nullptr);
        session.LinkNpc(player.Add<NpcBehaviourBase>(), *session.CurrentSessionData().CurrentSelectedPlayer());
        tracker.SetActor(&player);
        return holder;
    }
    static bool IsChosen(std::string_view slot) { return Ref(ui::FindElement(slot))->Get<ui::Slot>()->isChosen; }

    InputSettings desktop{/*currentMobilePlatform=*/false, /*inputMobilePlatform=*/false};
    PlayerActorTracker& tracker = stage.Create("Tracker").Add<PlayerActorTracker>();
    PlayerSession& session = stage.Create("Session").Add<PlayerSession>();
    WeaponFactory& weapons = stage.Create("Armoury").Add<WeaponFactory>();
    Ref<UIManagerCity> screen;
};

TEST_F(PlayerScreen, ListsWhatThePlayerCarriesAndTakesItByKeyAndClick) {
    NpcWeaponHolder& hand = AddPlayer();
    Frames(20);
    EXPECT_TRUE(IsChosen("Revolver")) << "the first shot draws it";
    EXPECT_TRUE(hand.IsHided());
    Press(Key::Digit3);
    EXPECT_TRUE(IsChosen("TommyGun"));
    Press(Key::Digit4);  // there is none
    EXPECT_TRUE(IsChosen("TommyGun"));
    EXPECT_FALSE(session.CurrentSessionData().WeaponIsHided);
    EXPECT_TRUE(ui::IsOnScreen("Hold to shoot"));
    Press(Key::Digit1);
    EXPECT_TRUE(IsChosen("No weapon"));
    EXPECT_FALSE(ui::IsOnScreen("Hold to shoot"));
    EXPECT_TRUE(session.CurrentSessionData().WeaponIsHided);
    hand.NpcBase()->Shoot({0, 0, 1});
    Frames();
    EXPECT_TRUE(IsChosen("No weapon")) << "empty hands draw nothing";
    EXPECT_FALSE(hand.CurrentWeapon());

    tracker.SetActor(&AddActor(PlayerActorType::FreeFly));
    Frames();
    EXPECT_FALSE(ui::FindElement("Revolver"));
    tracker.SetActor(&hand.Owner());
    Frames(20);
    input.PlaceMouse(ui::ScreenArea(*Ref(ui::FindElement("Revolver"))).Center());
    input.Press(MouseButton::Left);
    input.Release(MouseButton::Left);
    Frames();
    EXPECT_TRUE(IsChosen("Revolver"));
    EXPECT_EQ(screen->playerWeaponPresenter->panel->ChildCount(), 3);
}

TEST_F(PlayerScreen, WhoHasAWeaponInHisHandShootsThroughAllThatLiesOnThePicture) {
    AddPlayer();
    screen->playerStatePresenter->SwitchPlayerInteractState(PlayerInteractCarState::CloseToCar);
    screen->fpsDisplay->SetEnabled(true);
    Frames(20);
    EXPECT_FALSE(ui::WhyNotClickable(*Ref(ui::FindElement("TommyGun"))).empty()) << "the first click is a shot";
    EXPECT_TRUE(ui::WhyNotClickable(*Ref(ui::FindElement("Get in"))).empty());
    for (const auto& [key, isClicked] : {std::pair(Key::Digit3, false), {Key::Digit1, true}}) {
        Press(key);
        Frames(20);
        for (const char* button : {"Get in", "TommyGun", "Count anew"})
            EXPECT_EQ(ui::WhyNotClickable(*Ref(ui::FindElement(button))).empty(), isClicked) << button;
    }
}

TEST_F(PlayerScreen, PanelsFadeOnlyBeforeLivingEnemiesAndTheCrosshair) {
    AddPlayer();
    Frames(20);
    const ui::Rect& weapons = *screen->playerWeaponPresenter->panel->Parent()->Get<ui::Rect>();
    const ui::Rect& keys = *screen->keys->Owner().Get<ui::Rect>();
    input.PlaceMouse(ui::ScreenArea(screen->keys->Owner()).Center());
    Frames(12);
    EXPECT_EQ(keys.opacity, 1) << "the mouse points at nobody";

    const auto addBehind = [&](const SceneObject& panel) {
        const ViewRay ray = camera.RayThroughScreen(ui::ScreenArea(panel).Center());
        return world.Entities().Create(LocalToWorld{.Position = ray.Origin + ray.Direction * 10.0f - Up}, EnemyNpcTag(),
                                       AliveTag());
    };
    const Entity officers[] = {addBehind(weapons.Owner()), addBehind(keys.Owner())};
    Frames(12);
    EXPECT_LT(keys.opacity, 0.5f);
    EXPECT_LT(weapons.opacity, 1);
    EXPECT_GT(weapons.opacity, 0.6f) << "ammunition and health stay readable";
    for (const Entity officer : officers) world.Entities().Switch<AliveTag>(officer, false);
    Frames(12);
    EXPECT_EQ(keys.opacity, 1);
    EXPECT_EQ(weapons.opacity, 1);

    const ViewRay ray = camera.RayThroughScreen(ui::ScreenArea(weapons.Owner()).Center());
    world.Entities().Create(LocalToWorld{.Position = ray.Origin + ray.Direction * 10.0f}, CrossHairComponent());
    Frames(12);
    EXPECT_LT(weapons.opacity, 0.6f);
}

TEST_F(PlayerScreen, ShowsTheBandAndSaysOnceWhoFalls) {
    auto& band = session.CurrentSessionData().TotalCharaterData;
    for (const NpcId id : {NpcId::Quinn, NpcId::June}) {
        SceneObject& friendly = stage.Create("Friend");
        friendly.Add<NpcCarHealthBehaviour>();
        auto& npc = friendly.Add<NpcBehaviourBase>();
        npc.id = id;
        npc.SetHealth(12);
        CharacterSessionData& character = band.emplace_back();
        character.FullHealth = 12;
        character.WorldNpcRef = npc;
    }
    AddPlayer();
    Frames();
    EXPECT_TRUE(ui::IsOnScreen("Quinn") && ui::IsOnScreen("June"));
    band.back().WorldNpcRef->SetHealth(0);
    Frames();
    EXPECT_TRUE(ui::IsOnScreen("June has fallen."));
    EXPECT_FALSE(ui::IsOnScreen("Quinn has fallen."));
    band.back().WorldNpcRef->SetHealth(12);  // the body is somebody else's now
    Frames(500);
    EXPECT_FALSE(ui::IsOnScreen("June has fallen."));
}

TEST_F(PlayerScreen, AWeaponKeepsItsAmmunitionWhileAnotherIsInTheHand) {
    NpcWeaponHolder& holder = AddPlayer();
    holder.CurrentWeapon()->CurrentAmmo = 2;
    Press(Key::Digit3);
    EXPECT_EQ(holder.CurrentWeapon()->CurrentAmmo, 6);
    weapons.Get(WeaponType::Revolver);  // somebody else takes the one that was put away
    Press(Key::Digit2);
    EXPECT_EQ(holder.CurrentWeapon()->CurrentAmmo, 2);
    Press(Key::R);
    Frames();
    EXPECT_EQ(holder.CurrentWeapon()->CurrentAmmo, holder.CurrentWeapon()->maxAmmo);
}

TEST_F(PlayerScreen, OffersOnlyWhatCanBeDoneWithACar) {
    const struct {
        PlayerInteractCarState State;
        bool Enter, Exit;
        EnterCarState Request;
    } cases[] = {{PlayerInteractCarState::OutOfCar, false, false, EnterCarState::Default},
                 {PlayerInteractCarState::CloseToCar, true, false, EnterCarState::Enter},
                 {PlayerInteractCarState::InCar, false, true, EnterCarState::Leave}};
    for (const auto& [state, enter, exit, request] : cases) {
        screen->playerStatePresenter->SwitchPlayerInteractState(state);
        world.Entities().EditSingle<PlayerEnterCarStateComponent>() = {};
        Press(Key::E);
        EXPECT_EQ(ui::IsOnScreen("Get in"), enter);
        EXPECT_EQ(ui::IsOnScreen("Get out"), exit);
        EXPECT_EQ(world.Entities().Single<PlayerEnterCarStateComponent>().EnterCarState, request);
    }
}

TEST_F(PlayerScreen, NamesTheKeysThatAreSet) {
    SceneObject& owner = stage.Create("Own keys");
    owner.Add<PcGameplayInputManager>().enterCarCode = Key::G;
    owner.Add<UIManagerCity>().playerStatePresenter->SwitchPlayerInteractState(PlayerInteractCarState::InCar);
    Frames();
    EXPECT_TRUE(ui::IsOnScreen("G F"));
}

TEST_F(PlayerScreen, ADoorSaysWhichKeyOpensIt) {
    auto& door = stage.Create("Doors").Add<PlayerInteractTriggerPresenter>();
    door.worldInteractViewPrefab = Assets::LoadTemplate("City/WorldButton")->Get<WorldInteractView>();
    stage.GetServices().Bind<PlayerInteractTriggerPresenter>(door);
    SceneObject& owner = stage.Create("Own keys");
    owner.Add<PcGameplayInputManager>().enterCarCode = Key::G;
    owner.Add<UIManagerCity>().playerStatePresenter->SwitchPlayerInteractState(PlayerInteractCarState::CloseToCar);
    Frames();
    EXPECT_TRUE(ui::IsOnScreen("Get into the car"));
    door.SetWorldButton(
        {0, -3, 2}, [] {}, "Go in");
    Frames();
    const SceneObject* button = ui::FindElement("Go in");
    ASSERT_TRUE(button);
    EXPECT_EQ(ui::FindElement("G"), button);
    EXPECT_FALSE(ui::IsOnScreen("Get into the car")) << "the key opens the door";
    door.SwitchWorldButtonState(false);
    Frames();
    EXPECT_TRUE(ui::IsOnScreen("Get into the car"));
}

TEST_F(PlayerScreen, AQuestKeepsTheButtonInTheWorld) {
    auto& presenter = stage.Create("Triggers").Add<PlayerInteractTriggerPresenter>();
    presenter.worldInteractViewPrefab = Assets::LoadTemplate("City/WorldButton")->Get<WorldInteractView>();
    int clicks = 0;
    presenter.SetWorldButton(
        {0, -3, 2}, [&] { ++clicks; }, "Take");
    Frames(20);
    input.PlaceMouse(ui::ScreenArea(*Ref(ui::FindElement("Take"))).Center());
    input.Press(MouseButton::Left);
    input.Release(MouseButton::Left);
    Frames();
    EXPECT_EQ(clicks, 1);
    presenter.SwitchWorldButtonStateQuest(true);
    presenter.SwitchWorldButtonState(false);
    Frames();
    EXPECT_TRUE(ui::IsOnScreen("Take"));
    presenter.SwitchWorldButtonStateQuest(false);
    Frames();
    EXPECT_FALSE(ui::IsOnScreen("Take"));
}

TEST(FrameRates, KeepTheSlowestFrames) {
    FrameRates rates;
    double now = 5;
    rates.Reset(now);
    const auto run = [&](int samples, double frame) {
        for (int i = 0; i < samples; ++i) rates.CountFrame(now += frame);
    };
    run(148, 0.1);  // each frame is a sample of its own
    run(1, 0.2);
    run(1, 0.4);
    EXPECT_EQ(FrameRates::TextOf(rates.Current), "2.5");
    EXPECT_EQ(FrameRates::TextOf(rates.Lowest), "2.5");
    EXPECT_EQ(FrameRates::TextOf(rates.Highest), "10.0");
    EXPECT_NEAR(rates.LowestPercent, 3.75f, 0.01f);  // the two slowest of 150
    EXPECT_NEAR(rates.LowestPerMille, 2.5f, 0.01f);
    EXPECT_NEAR(rates.Average, 150 / 15.4f, 0.01f);
    EXPECT_EQ(FrameRates::TextOf(59.97f), "60.0");
    EXPECT_EQ(FrameRates::TextOf(INFINITY), "999.9");
}

}  // namespace
}  // namespace city
