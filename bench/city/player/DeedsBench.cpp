#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Health.h"
#include "city/npc/NpcBehaviourEntity.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/Components.h"
#include "city/player/PlayerSession.h"
#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/base/Workers.h"
#include "engine/render/SceneCamera.h"
#include "tests/city/player/MenuEdits.h"
#include "tests/city/player/Thief.h"

#include <benchmark/benchmark.h>
#include <fmt/core.h>

namespace city {
namespace {

// What a player can do to others, and others to him.
class Deeds {
public:
    Deeds(WorldSimulationType world, PlayerControllerType controller, BulletCollisionType bullets,
          std::span<const MenuEdit> edits)
        : thief_(
              world,
              [&](CityPlan& plan) {
                  plan.Cars = 0;
                  plan.People = 200;
                  auto& settings = dynamic_cast<GeneralSettingData&>(*plan.settings);
                  settings.pedestrianTriggerSystemSupport = false;  // or all would be gone after the first shot
                  settings.bulletCollisionType = bullets;
                  for (const MenuEdit& edit : edits) edit.Apply(settings);
                  Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->bandSize = 2;
              },
              controller),
          hasBand_(controller == PlayerControllerType::BuiltIn) {
        thief_.City.Run(2);
    }

    std::string Do() {
        if (!thief_.Character()) return "nobody is there";
        std::string done;
        const auto note = [&](bool isDone, std::string_view what) { done += fmt::format("{}{}", isDone ? "" : "no ", what); };
        const Vec3 pavement = thief_.Actor()->Position();
        note(ShootPasserBy(), "passer-by falls, ");
        note(RunOverPasserBy(), "passer-by is run over, ");
        thief_.GetOut();
        thief_.PutAt(pavement);
        const Entity car = thief_.ParkCar("Saloon");
        thief_.PutAt(Place(car) - Normalized(Flat(thief_.City.Camera().Owner().Forward())) * 6.0f);  // it is on the screen
        thief_.City.Run(1);
        note(!IsWreck(car) && Shoot(car, 20, [&] { return IsWreck(car); }), "car burns, ");
        if (hasBand_ && !RideWithFriend()) done += "no friend rides along, ";  // the custom one comes alone
        if (thief_.Car()) thief_.GetOut();
        const int whole = Health();
        note(AnOfficerComes() && Health() < whole, "player is hurt");
        return done;
    }

private:
    EntityManager& Entities() { return thief_.Entities(); }
    Vec3 Place(Entity one) { return Entities().Get<LocalToWorld>(one).Position; }
    bool Stands(Entity person) { return Entities().Exists(person) && Entities().IsOn<AliveTag>(person); }
    int Health() {
        const auto* health = thief_.Actor()->Get<IHealth>();
        return health ? health->CurrentHealth() : 0;
    }

    // Holds the mouse on it until that comes true.
    bool Shoot(Entity target, double seconds, const std::function<bool()>& condition) {
        Input& input = Input::Current();
        for (double time = 0; time < seconds && !condition(); time += 1 / 60.0) {
            if (!Entities().Exists(target)) break;
            const Vec3 pixel = thief_.City.Camera().ToScreen(Place(target) + Up);
            input.PlaceMouse(Vec2(pixel.x, pixel.y));
            input.Press(MouseButton::Left);
            thief_.City.Frame();
        }
        input.Release(MouseButton::Left);
        thief_.City.Run(0.5);
        return condition();
    }

    Entity FindPasserBy(float farthest) {
        Entity found;
        Query<const LocalToWorld, On<StateComponent, AliveTag>> people(Entities());
        people.Each([&](Entity one, const LocalToWorld& at) {
            const Vec3 seen = thief_.City.Camera().ToViewport(at.Position);
            const float distance = Distance(at.Position, thief_.Actor()->Position());
            const bool isWellSeen = std::abs(seen.x - 0.5f) < 0.4f && seen.y > 0.3f && seen.y < 0.9f;
            if (isWellSeen && distance > 2 && distance < farthest) farthest = distance, found = one;
        });
        return found;
    }
    bool ShootPasserBy() {
        for (int second = 0; second < 20; ++second) {
            const Entity person = FindPasserBy(14);
            if (person && Shoot(person, 3, [&] { return !Stands(person); })) return true;
            thief_.City.Run(1);
        }
        return false;
    }

    bool AnOfficerComes() {
        const Vec3 place = thief_.Actor()->Position() + Normalized(Flat(thief_.City.Camera().Owner().Forward())) * 4.0f;
        auto* police = thief_.City.Stage().FindFirst<PoliceNpcFactory>();
        SceneObject* object = police ? police->Get("PoliceMan", place, Identity) : nullptr;
        if (!object) return false;
        auto& officer = *object->Get<EnemyNpcBehaviourEntity>();
        officer.Initialize(place, /*localSpawnIndex=*/-1);
        officer.SetInCombat(true);
        thief_.City.Run(5);
        officer.DestroyEntity();
        return true;
    }

    bool IsWreck(Entity car) {
        if (!Entities().Exists(car) || !Entities().IsOn<AliveTag>(car)) return true;
        const auto* link = Entities().TryGet<const SceneObjectLink>(car);
        const auto* hull = link && link->Object ? link->Object->Get<IHealth>() : nullptr;
        return hull && !hull->IsAlive();
    }

    bool TakeCar() {
        const Entity car = thief_.ParkCar("Saloon");
        thief_.City.Run(0.2);
        if (!car || !Entities().Exists(car)) return false;
        thief_.PutBeside(car, -1.8f);
        thief_.City.Run(0.2);
        thief_.PressE();
        thief_.City.Run(3);
        return static_cast<bool>(thief_.Car());
    }
    bool RideWithFriend() {
        if (!TakeCar()) return false;
        const auto* seats = thief_.Actor()->Get<CarSlots>();
        for (int second = 0; second < 30 && seats && seats->TakenSeatsCount < 2; ++second) thief_.City.Run(1);
        return seats && seats->TakenSeatsCount == 2;
    }

    // Somebody stands before his bumper.
    bool RunOverPasserBy() {
        const Query<Touch<LocalTransform>, On<StateComponent, AliveTag, InViewOfCameraTag>> people(Entities());
        if (people.IsEmpty() || !TakeCar()) return false;  // a car that stayed there would be in the way of the next one
        const std::vector<Entity> all = people.Snapshot();
        if (all.empty()) return false;
        const LocalToWorld at = Entities().Get<LocalToWorld>(thief_.Car());
        const Entity victim = all.front();
        Input::Current().Press(Key::W);
        for (int frame = 0; frame < 180 && Stands(victim); ++frame) {
            Entities().Edit<LocalTransform>(victim).Position = Flat(at.Position + at.Rotation * Forward * 12.0f);
            thief_.City.Frame();
        }
        Input::Current().Release(Key::W);
        return !Stands(victim);
    }

    Thief thief_;
    bool hasBand_;
};

// Every switch of the menu's "Game" tab, for both kinds of characters, in both worlds. It prints where those differ. Argument:
// the kind of bullets.
void DeedsInBothWorlds(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    Screen::SetSize({1280, 720});
    int differences = 0;
    const auto compare = [&](std::span<const MenuEdit> edits) {
        std::string what = "as it is";
        for (const MenuEdit& edit : edits) what = fmt::format("{} {}", edit.Setting->Name, edit.Value);
        std::vector<std::string> done;
        for (const auto controller : {PlayerControllerType::BuiltIn, PlayerControllerType::BuiltInCustom}) {
            for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
                PlayerSession::Forget();
                done.push_back(Deeds(world, controller, static_cast<BulletCollisionType>(state.range(0)), edits).Do());
            }
        }
        const bool isSame = std::ranges::all_of(done, [&](const std::string& one) { return one == done.front(); });
        differences += !isSame;
        if (isSame) return fmt::print("{}: {}\n", what, done.front());
        fmt::print("{}:\n", what);
        constexpr std::string_view Where[] = {"entities", "hybrid", "custom, entities", "custom, hybrid"};
        for (size_t i = 0; i < done.size(); ++i) fmt::print("    {}: {}\n", Where[i], done[i]);
    };
    for (auto _ : state) {
        compare({});
        for (const MenuEdit& edit : AllMenuEdits())
            if (edit.Setting->Name != "playerControllerType") compare({&edit, 1});
    }
    state.counters["differences"] = differences;
}
BENCHMARK(DeedsInBothWorlds)->DenseRange(0, 1)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
