#include "city/npc/Controls.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/player/PlayerSceneNpcFactory.h"
#include "engine/base/Log.h"
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Injection.h"
#include "engine/scene/Stage.h"
#include "tests/city/player/TestPavement.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Level ground with the factories of the game, and a player who does what the test wants.
struct SceneCharacters : testing::Test, IMotionInput, IShootTargetProvider {
    Vec3 Way{0, 0, 0};
    std::optional<Vec3> Target;

    Vec3 MovementInput() const override { return Way; }
    Vec3 FireInput() const override { return Zero; }
    bool HasTarget() const override { return Target.has_value(); }
    Vec3 GetTarget() override { return *Target; }
    std::optional<Vec3> GetShootDirection(const Vec3& from) override {
        return Target ? std::optional(Normalized(*Target - from)) : std::nullopt;
    }

    SceneCharacters() {
        stage.Create("Ground").Add<PlaneCollider>();
        players.Construct(this, this, &weapons, &bullets, nullptr);
        officers.Construct(&weapons, &bullets, nullptr);
        player = players.Get("Gangster", Zero, Identity)->Get<NpcBehaviourBase>();
    }
    void Pass(float seconds) {
        for (int frame = 0; frame < std::lround(seconds * 50); ++frame) stage.Frame(0.02f);
    }

    Stage stage;
    bool hasBodies = (stage.GetServices().Bind<NpcEntityFactory>(stage.Create("Bodies").Add<NpcEntityFactory>()), true);
    SceneObject& armoury = stage.Copy(*Assets::LoadTemplate("City/Weapons/Weapons"));
    SceneObject& people = stage.Copy(*Assets::LoadTemplate("City/Characters/Characters"));
    WeaponFactory& weapons = *armoury.GetInChildren<WeaponFactory>();
    BulletFactory& bullets = *armoury.GetInChildren<BulletFactory>();
    PlayerSceneNpcFactory& players = *people.GetInChildren<PlayerSceneNpcFactory>();
    PoliceSceneNpcFactory& officers = *people.GetInChildren<PoliceSceneNpcFactory>();
    NpcBehaviourBase* player;
};

TEST_F(SceneCharacters, RunFromRestAndFaceWhatTheyAimAt) {
    Pass(0.2f);
    Way = Forward;
    Pass(2);
    EXPECT_NEAR(player->Owner().Position().z, 11, 0.1f);
    player->WeaponHolder().SetHided(false);
    player->WeaponHolder().InitializeWeapon(WeaponType::Revolver);
    Target = player->Owner().Position() - Forward * 20.0f;
    Pass(0.5f);
    EXPECT_LT(player->Owner().Forward().z, -0.99f);
    EXPECT_LT(player->Animator()->GetFloat("yInput"), -0.7f) << "it goes on, backwards";
}

TEST_F(SceneCharacters, ShootByTheirClipReloadAndGoOn) {
    Weapon& revolver = *player->WeaponHolder().InitializeWeapon(WeaponType::Revolver);
    Target = Vec3(0, 1, 40);
    int reloads = 0, shots = 0, ammo = revolver.CurrentAmmo;
    revolver.OnRealoadRequested.Add([&] { ++reloads; });
    for (int frame = 0; frame < 300; ++frame) {
        stage.Frame(0.02f);
        if (revolver.CurrentAmmo < ammo) ++shots;
        ammo = revolver.CurrentAmmo;
    }
    EXPECT_EQ(reloads, 1);
    EXPECT_GE(shots, 8) << "in 6 s: six, a reload, and on";
    EXPECT_LE(shots, 11);
    EXPECT_FALSE(player->WeaponHolder().IsHided());
    EXPECT_GT(Dot(revolver.firePoint->Forward(), Forward), 0.8f);
}

TEST_F(SceneCharacters, PutAwayChangeAndHandOnTheirWeapons) {
    LogCapture log;
    NpcWeaponHolder& holder = player->WeaponHolder();
    const auto shows = [&] { return holder.CurrentWeapon() && holder.CurrentWeapon()->Owner().IsActiveInHierarchy(); };
    constexpr WeaponType Both[] = {WeaponType::TommyGun, WeaponType::Revolver, WeaponType::TommyGun};
    holder.InitializeWeapon(WeaponType::TommyGun, Both)->CurrentAmmo = 7;
    EXPECT_EQ(holder.AvailableWeaponTypes().size(), 2u);
    EXPECT_TRUE(shows());
    holder.SetHided(true);
    EXPECT_FALSE(shows());
    EXPECT_EQ(player->Animator()->GetFloat("WeaponID"), -1);
    player->locationType = NpcLocationType::InCar;
    holder.SwitchVisibleState(false);
    EXPECT_TRUE(shows()) << "who sits in a car always shows it";

    NpcBehaviourBase& heir = *players.Get("Gangster", {2, 0, 0}, Identity)->Get<NpcBehaviourBase>();
    player->SetHealth(3);
    heir.Clone(player);
    EXPECT_EQ(heir.CurrentHealth(), 3);
    EXPECT_EQ(heir.WeaponHolder().CurrentWeapon()->CurrentAmmo, 7);
    EXPECT_EQ(heir.Animator()->GetFloat("WeaponID"), 1);

    holder.SelectWeapon(WeaponType::Default);
    EXPECT_TRUE(holder.IsHided());
    heir.Clone(player);
    EXPECT_FALSE(heir.WeaponHolder().CurrentWeapon());
    EXPECT_TRUE(log.Lines().empty());
}

TEST_F(SceneCharacters, HitWhoIsOfAnotherSideUntilTheyFall) {
    SceneObject& officer = *officers.Get("PoliceMan", {0, 0, 8}, LookRotation(-Forward));
    SceneObject& friendly = *players.Get("Gangster", {0, 0, 4}, Identity);
    IHealth& health = *officer.Get<IHealth>();
    const int whole = health.CurrentHealth();
    player->WeaponHolder().InitializeWeapon(WeaponType::TommyGun);
    player->WeaponHolder().SetFactionType(FactionType::Player);
    Target = Vec3(0, 0, 8);
    Pass(0.7f);
    EXPECT_LT(health.CurrentHealth(), whole);
    EXPECT_EQ(friendly.Get<IHealth>()->CurrentHealth(), player->CurrentHealth()) << "it stands in between";
    Pass(2);
    EXPECT_FALSE(health.IsAlive());
    Pass(1);
    EXPECT_LT(officer.Get<Person>()->BoneObject(Bone::Hips).Position().y, 0.5f) << "it lies on the ground";
    Pass(3);
    EXPECT_FALSE(officer.IsActive()) << "back in its pool";
    SceneObject& next = *officers.Get("PoliceMan", {5, 0, 5}, Identity);
    EXPECT_EQ(&next, &officer);
    Pass(0.5f);
    EXPECT_EQ(next.Get<IHealth>()->CurrentHealth(), whole);
    EXPECT_GT(officer.Get<Person>()->BoneObject(Bone::Hips).Position().y, 0.8f) << "it stands again";
}

TEST_F(SceneCharacters, ShootACarThatTheyTouchOnlyWhenTheyAimAtIt) {
    SceneObject& car = stage.Create("Car");
    car.SetLayer(17);
    car.SetPosition({0, 0.8f, 2.32f});
    car.Add<BoxCollider>().SetSize({1.8f, 1.4f, 4});
    auto& health = car.Add<ChasingCarHealth>();
    health.factionType = FactionType::City;
    health.Initialize(1000);
    player->WeaponHolder().InitializeWeapon(WeaponType::TommyGun);
    Target = Vec3(0, 0, 8);
    Pass(1);
    EXPECT_LT(health.CurrentHealth(), 1000);

    Target.reset();
    Pass(0.5f);
    health.Initialize(1000);
    Target = Vec3(0, 0, -8);
    Pass(0.5f);
    EXPECT_EQ(health.CurrentHealth(), 1000) << "their first shot comes before their body has turned away from it";
}

TEST_F(SceneCharacters, ShootNobodyThroughAWallThatTheyTouch) {
    bullets.StopAtWalls = true;
    SceneObject& wall = stage.Create("Wall");
    wall.SetPosition({0, 1.5f, 0.4f});
    wall.Add<BoxCollider>().SetSize({4, 3, 0.1f});
    SceneObject& officer = *officers.Get("PoliceMan", {0, 0, 4}, LookRotation(-Forward));
    const int whole = officer.Get<IHealth>()->CurrentHealth();
    player->WeaponHolder().InitializeWeapon(WeaponType::TommyGun);
    Target = Vec3(0, 0, 4);
    Pass(1);
    EXPECT_EQ(officer.Get<IHealth>()->CurrentHealth(), whole);
}

TEST(Characters, FallWhereTheyAreKilledAndLeaveTheirBody) {
    TestPavement pavement;
    pavement.Open();
    NpcBehaviourEntity& officer = pavement.AddOfficer(Zero);
    pavement.Run(0.3f);
    const Entity body = officer.RelatedEntity();
    officer.EntityHealth()->TakeDamage(1, Up, Forward);
    pavement.Run(0.1f);
    EXPECT_EQ(officer.Animator()->CurrentState(3).Name, "HitBack");
    officer.EntityHealth()->TakeDamage(1000, Up, Forward);
    pavement.Run(1.5f);
    EXPECT_LT(officer.Owner().Get<Person>()->BoneObject(Bone::Hips).Position().y, 0.5f);
    pavement.Run(3);
    EXPECT_FALSE(officer.Owner().IsActive());
    EXPECT_FALSE(pavement.Entities.Exists(body));
}

TEST_F(SceneCharacters, AnUnknownIdGivesNobodyAndALine) {
    LogCapture log;
    EXPECT_FALSE(officers.Get("Gangster", Zero, Identity));
    EXPECT_TRUE(log.Contains("Characters. Npc ID 'Gangster' not found. Make sure you have added the NPC to the Characters."));
}

}  // namespace
}  // namespace city
