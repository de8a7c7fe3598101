/*
 * Finds out which of a fixed list of deeds the player can do, and which can be done to him, and
 * prints a table of the answers for the default settings and for single menu edits. Each row
 * builds four cities, one for each pairing of player controller and world, and runs the list in
 * each. The deeds in one city share its player, its cars and the global input, so Try clears up
 * after one deed before the next begins. A deed answers with a bool, which becomes one sign in its
 * cell; a cell with unlike signs counts as a difference.
 */
#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Health.h"
#include "city/npc/NpcBehaviourEntity.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/Components.h"
#include "city/player/PlayerSession.h"
#include "city/vehicles/damage/Harm.h"
#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/base/Workers.h"
#include "engine/physics/RigidBody.h"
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
                  // The edits come after the settings above, so an edit of one of those wins over
                  // the default, and over the bullets argument as well.
                  for (const MenuEdit& edit : edits) edit.Apply(settings);
                  Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->bandSize = 2;
              },
              controller),
          hasBand_(controller == PlayerControllerType::BuiltIn) {
        // Two seconds pass before his place and health are read, and Try later returns him to
        // both. If no character has appeared by then they stay zero, and Try answers false to each
        // deed.
        thief_.City.Run(2);
        if (!thief_.Character()) return;
        pavement_ = thief_.Actor()->Position();
        whole_ = Health();
    }

    // The member pointer lets Try run any row of the table on its own object. NeedsBand marks what
    // cannot be tried without a friend, whom only the BuiltIn controller gives him here.
    struct Deed {
        std::string_view Name;
        bool (Deeds::*Do)();
        bool NeedsBand = false;
    };
    // Each begins with him on foot where he appeared, and well.
    static std::span<const Deed> All() {
        // This is the order of the columns and also the order in which the deeds run in one city.
        // In the initialiser Deeds:: still means the class, since a name before :: is looked up
        // among types and namespaces only, not among variables such as this array.
        static constexpr Deed Deeds[] = {{"friend rides along", &Deeds::RideWithFriend, /*NeedsBand=*/true},
                                         {"shoots passer-by", &Deeds::ShootPasserBy},
                                         {"shoots officer", &Deeds::ShootOfficer},
                                         {"shoots officer from car", &Deeds::ShootFromCar},
                                         {"shoots friend", &Deeds::ShootFriend, /*NeedsBand=*/true},
                                         {"runs over passer-by", &Deeds::RunOverPasserBy},
                                         {"runs over officer", &Deeds::RunOverOfficer},
                                         {"burns car", &Deeds::BurnCar},
                                         {"blast kills passer-by", &Deeds::BlowUpPasserBy},
                                         {"blast hurts him", &Deeds::IsHurtByBlast},
                                         {"officer shoots him", &Deeds::IsShot},
                                         {"officer shoots his car", &Deeds::IsShotInCar},
                                         {"car runs him over", &Deeds::IsRunOver}};
        return Deeds;
    }
    // None: this one comes alone.
    std::optional<bool> Try(const Deed& deed) {
        // Once he is gone, each later deed in this city ends here with a minus. The check stands
        // before the one for the band, so those deeds get their sign too.
        if (!thief_.Character()) return false;
        if (deed.NeedsBand && !hasBand_) return std::nullopt;
        const bool isDone = (this->*deed.Do)();
        Input::Current().Release(MouseButton::Left);
        // He leaves the car first, since the next line destroys all cars, his own included.
        // Snapshot lists them beforehand, so the query is not walked while its entities vanish.
        if (thief_.Car()) thief_.GetOut();
        for (const Entity car : Query<On<CarTag>>(Entities()).Snapshot()) PoolEntityUtils::DestroyEntity(Entities(), car);
        if (!thief_.Character()) return isDone;
        thief_.PutAt(pavement_);
        // The damage is negative here: with 70 left of 100 it is -30, which hands back what he
        // lost. One who has died gets nothing back.
        if (auto* health = thief_.Actor()->Get<IHealth>(); health && health->IsAlive()) health->TakeDamage(Health() - whole_);
        thief_.City.Run(0.2);
        return isDone;
    }

private:
    EntityManager& Entities() { return thief_.Entities(); }
    Vec3 Place(Entity one) { return Entities().Get<LocalToWorld>(one).Position; }
    // A person counts as fallen when the entity is gone or when its AliveTag is off. Exists must
    // come first, because the tag can only be asked of an entity that is still there.
    bool Stands(Entity person) { return Entities().Exists(person) && Entities().IsOn<AliveTag>(person); }
    // Zero stands both for dead and for an actor without health, so the deeds that compare this
    // with whole_ see either as a loss.
    int Health() {
        const auto* health = thief_.Actor()->Get<IHealth>();
        return health ? health->CurrentHealth() : 0;
    }

    // Holds the mouse on it until that comes true.
    bool Shoot(Entity target, double seconds, const std::function<bool()>& condition) {
        // The aim is taken anew in each frame, because the target, the player and the camera may
        // all move. Time is counted in frames of 1/60 second, not by a clock, so 3 seconds are
        // about 180 frames.
        Input& input = Input::Current();
        for (double time = 0; time < seconds && !condition(); time += 1 / 60.0) {
            if (!Entities().Exists(target)) break;
            const Vec3 pixel = thief_.City.Camera().ToScreen(Place(target) + Up);
            input.PlaceMouse(Vec2(pixel.x, pixel.y));
            input.Press(MouseButton::Left);
            thief_.City.Frame();
        }
        input.Release(MouseButton::Left);
        // Shots may still be in the air when the button goes up, so the condition is asked once
        // more after half a second, and that answer is the one that counts.
        thief_.City.Run(0.5);
        return condition();
    }

    // Gives the nearest living passer-by who is well within the picture, from 10% to 90% of its
    // width and 30% to 90% of its height, and more than 2 metres off. The result is an empty
    // entity if there is none.
    Entity FindPasserBy(float farthest) {
        Entity found;
        Query<const LocalToWorld, On<StateComponent, AliveTag>> people(Entities());
        people.Each([&](Entity one, const LocalToWorld& at) {
            const Vec3 seen = thief_.City.Camera().ToViewport(at.Position);
            const float distance = Distance(at.Position, thief_.Actor()->Position());
            const bool isWellSeen = std::abs(seen.x - 0.5f) < 0.4f && seen.y > 0.3f && seen.y < 0.9f;
            // The parameter doubles as the shortest distance so far: after one at 9 metres,
            // another at 12 no longer passes.
            if (isWellSeen && distance > 2 && distance < farthest) farthest = distance, found = one;
        });
        return found;
    }
    bool ShootPasserBy() {
        // People walk in and out of view, so each round picks somebody anew. With no one in range
        // a round is just the wait of one second.
        for (int second = 0; second < 60; ++second) {
            const Entity person = FindPasserBy(14);
            if (person && Shoot(person, 3, [&] { return !Stands(person); })) return true;
            thief_.City.Run(1);
        }
        return false;
    }

    // Follows the view of the camera, not the way he faces, so that whoever is placed there can be
    // seen and aimed at. Normalized comes after Flat, or a camera that looks down would shorten
    // the distance.
    Vec3 Ahead(float distance) {
        return thief_.Actor()->Position() + Normalized(Flat(thief_.City.Camera().Owner().Forward())) * distance;
    }
    // Gives null if the factory, the object or its component is missing, and the deeds then count
    // as not done. The officer has had 0.2 seconds in the city before a caller asks for its
    // entity.
    EnemyNpcBehaviourEntity* CallOfficer(const Vec3& place, bool fights) {
        auto* police = thief_.City.Stage().FindFirst<PoliceNpcFactory>();
        SceneObject* object = police ? police->Get("PoliceMan", place, Identity) : nullptr;
        auto* officer = object ? object->Get<EnemyNpcBehaviourEntity>() : nullptr;
        if (!officer) return nullptr;
        officer->Initialize(place, /*localSpawnIndex=*/-1);
        officer->SetInCombat(fights);
        thief_.City.Run(0.2);
        return officer;
    }
    bool ShootFromCar() { return TakeCar() && ShootOfficer(); }
    bool ShootOfficer() {
        EnemyNpcBehaviourEntity* officer = CallOfficer(Ahead(6), /*fights=*/false);
        if (!officer) return false;
        const Entity body = officer->RelatedEntity();
        const bool isDead = Shoot(body, 8, [&] { return !Stands(body); });
        // An officer who survived would otherwise stay and take part in the following deeds. The
        // entity is checked before the officer is touched, since the shooting may have removed it.
        if (Entities().Exists(body)) officer->DestroyEntity();
        return isDead;
    }
    bool ShootFriend() {
        for (auto* one : thief_.City.Stage().FindAll<NpcBehaviourEntity>()) {
            if (one->npcType != NpcEntityShapeType::Mob || !one->HasEntity()) continue;
            const Entity body = one->RelatedEntity();
            // Ahead(5) less his own position is the bare offset of 5 metres along the view. Taken
            // from the friend's place, it puts him where the friend is right in front of him.
            thief_.PutAt(Place(body) - (Ahead(5) - thief_.Actor()->Position()));
            thief_.City.Run(0.5);
            return Shoot(body, 3, [&] { return !Stands(body); });
        }
        return false;
    }
    // An officer fires until that comes true. The friend may be faster, so others follow him.
    bool Fires(const std::function<bool()>& condition) {
        // At most four officers come, one after another, each for up to 300 frames, which is five
        // seconds at 60 a second. The next comes when the last has fallen or run out of frames.
        for (int comer = 0; comer < 4 && !condition(); ++comer) {
            EnemyNpcBehaviourEntity* officer = CallOfficer(Ahead(5), /*fights=*/true);
            if (!officer) return false;
            const Entity body = officer->RelatedEntity();
            for (int frame = 0; frame < 300 && Stands(body) && !condition(); ++frame) thief_.City.Frame();
            if (Entities().Exists(body)) officer->DestroyEntity();
        }
        return condition();
    }
    bool IsShot() {
        return Fires([this] { return Health() < whole_; });
    }
    bool IsShotInCar() {
        if (!TakeCar()) return false;
        const Entity car = thief_.Car();
        const int whole = Entities().Get<HealthComponent>(car).Value;
        // A car that is destroyed counts as hit. Exists is asked first, so the health of a
        // vanished car is never read.
        return Fires([&] { return !Entities().Exists(car) || Entities().Get<HealthComponent>(car).Value < whole; });
    }

    bool BurnCar() {
        const Entity car = thief_.ParkCar("Saloon");
        thief_.PutAt(Place(car) - Normalized(Flat(thief_.City.Camera().Owner().Forward())) * 6.0f);  // it is on the screen
        thief_.City.Run(1);
        // IsWreck is also true of a car that does not exist, so without the first check a failed
        // ParkCar would pass for a burnt car.
        return !IsWreck(car) && Shoot(car, 20, [&] { return IsWreck(car); });
    }
    void Burst(Entity car) {
        // One huge blow in place of a long burst of fire, so that the deeds which use it depend on
        // the blast alone. It has half a second to take effect before they look.
        Hurt(Entities(), {.DamagedEntity = car, .Damage = 10000, .HitDirection = Forward}, DamageCause::Shot);
        thief_.City.Run(0.5);
    }
    bool BlowUpPasserBy() {
        const Entity car = thief_.ParkCar("Saloon"), victim = AnyPasserBy();
        thief_.City.Run(0.2);
        if (!victim) return false;
        // The victim is moved only now, after the car has settled, and has little time to walk
        // off. The frame that follows lets the world take up the new place before the blast.
        Entities().Edit<LocalTransform>(victim).Position = Flat(Place(car) + Right * 2.5f);
        thief_.City.Frame();
        Burst(car);
        return !Stands(victim);
    }
    bool IsHurtByBlast() {
        const Entity car = thief_.ParkCar("Saloon");
        thief_.City.Run(0.2);
        thief_.PutBeside(car, 2.5f);
        thief_.City.Run(0.1);
        Burst(car);
        return Health() < whole_;
    }

    // The entity answers first: gone, or no longer alive, is a wreck. Otherwise the health of the
    // linked scene object decides, and a car without such a link or health is still whole.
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
        // The waits belong to the steps: the car settles, he arrives beside it, and getting in has
        // 3 seconds. Success is read from whether he has a car at the end.
        thief_.PutBeside(car, -1.8f);
        thief_.City.Run(0.2);
        thief_.PressE();
        thief_.City.Run(3);
        return static_cast<bool>(thief_.Car());
    }
    bool RideWithFriend() {
        if (!TakeCar()) return false;
        const auto* seats = thief_.Actor()->Get<CarSlots>();
        // Two taken seats are his and the friend's, as the band has two people. It looks once a
        // second and gives up after 30.
        for (int second = 0; second < 30 && seats && seats->TakenSeatsCount < 2; ++second) thief_.City.Run(1);
        return seats && seats->TakenSeatsCount == 2;
    }

    Entity AnyPasserBy() {
        const std::vector<Entity> all =
            Query<Touch<LocalTransform>, On<StateComponent, AliveTag, InViewOfCameraTag>>(Entities()).Snapshot();
        return all.empty() ? Entity() : all.front();
    }
    // Somebody stands before his bumper.
    bool RunOver(Entity victim) {
        // The pose of the car is read once, before it moves. The victim is set back to the same
        // spot 12 metres ahead in each frame, so that nobody can step aside while the car comes,
        // for up to 180 frames.
        const LocalToWorld at = Entities().Get<LocalToWorld>(thief_.Car());
        Input::Current().Press(Key::W);
        for (int frame = 0; frame < 180 && Stands(victim); ++frame) {
            Entities().Edit<LocalTransform>(victim).Position = Flat(at.Position + at.Rotation * Forward * 12.0f);
            thief_.City.Frame();
        }
        Input::Current().Release(Key::W);
        return !Stands(victim);
    }
    bool RunOverPasserBy() {
        if (!AnyPasserBy() || !TakeCar()) return false;  // a car that stayed there would be in the way of the next one
        // Asked again, because TakeCar lets 3.4 seconds pass, in which the first one may have died
        // or left the view.
        const Entity victim = AnyPasserBy();
        return victim && RunOver(victim);
    }
    bool RunOverOfficer() {
        EnemyNpcBehaviourEntity* officer = TakeCar() ? CallOfficer(Ahead(12), /*fights=*/false) : nullptr;
        if (!officer) return false;
        const Entity body = officer->RelatedEntity();
        const bool isDead = RunOver(body);
        if (Entities().Exists(body)) officer->DestroyEntity();
        return isDead;
    }
    // A car that does not brake.
    bool IsRunOver() {
        constexpr float Speed = 12;  // m/s
        const Entity car = thief_.ParkCar("Saloon");
        thief_.City.Run(0.2);
        const LocalToWorld at = Entities().Get<LocalToWorld>(car);
        // At 12 m/s the 10 metres take about 50 frames, and the loop below allows 90, or 18
        // metres. It runs only while his health equals whole_, so he has to start unhurt.
        thief_.PutAt(at.Position + at.Rotation * Forward * 10.0f);
        const auto* link = Entities().TryGet<const SceneObjectLink>(car);
        auto* hull = link && link->Object ? link->Object->Get<RigidBody>() : nullptr;
        for (int frame = 0; frame < 90 && Entities().Exists(car) && Health() == whole_; ++frame) {
            const Vec3 velocity = at.Rotation * Forward * Speed;
            // A car with a rigid body is pushed through that, any other through its entity.
            // Setting the speed in each frame keeps contact or friction from slowing it for long.
            if (hull) hull->SetVelocity(velocity);
            else if (auto* body = Entities().TryEdit<BodyVelocity>(car)) body->Linear = velocity;
            thief_.City.Frame();
        }
        return Health() < whole_;
    }

    Thief thief_;
    bool hasBand_;
    Vec3 pavement_{0, 0, 0};
    int whole_ = 0;  // his health
};

// Every switch of the menu's "Game" tab, for both kinds of characters, in both worlds: a table of who can do what to whom.
// Argument: the kind of bullets.
void DeedsInBothWorlds(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    Screen::SetSize({1280, 720});
    int differences = 0;
    const auto tryAll = [&](std::span<const MenuEdit> edits) {
        std::vector<std::string> cells(Deeds::All().size());
        // A full cell therefore reads BuiltIn in Pellow, BuiltIn in HybridScene, then
        // BuiltInCustom in the same two. Deeds that need a band get no sign from the second
        // controller and have two.
        for (const auto controller : {PlayerControllerType::BuiltIn, PlayerControllerType::BuiltInCustom}) {
            for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
                PlayerSession::Forget();
                Deeds deeds(world, controller, static_cast<BulletCollisionType>(state.range(0)), edits);
                for (size_t i = 0; i < cells.size(); ++i)
                    if (const std::optional<bool> isDone = deeds.Try(Deeds::All()[i])) cells[i] += *isDone ? '+' : '-';
            }
        }
        fmt::print("{:38}", edits.empty() ? "as it is" : fmt::format("{} {}", edits[0].Setting->Name, edits[0].Value));
        for (const std::string& cell : cells) {
            // A cell such as "++++" has no other sign than its first and is printed as "yes". One
            // like "+-++" is printed as it is and adds one to the differences, however many of its
            // signs disagree.
            const bool isSame = cell.find_first_not_of(cell[0]) == std::string::npos;
            differences += !isSame;
            fmt::print("{:>6}", !isSame ? cell : cell[0] == '+' ? "yes" : "no");
        }
        fmt::print("\n");
        std::fflush(stdout);
    };
    for (auto _ : state) {
        fmt::print(
            "Where the worlds differ, a cell has a sign for each: entities, scene objects, and both with a custom player.\n");
        for (size_t i = 0; i < Deeds::All().size(); ++i) fmt::print("{}: {}\n", i + 1, Deeds::All()[i].Name);
        fmt::print("{:38}", "");
        for (size_t i = 0; i < Deeds::All().size(); ++i) fmt::print("{:>6}", i + 1);
        fmt::print("\n");
        tryAll({});
        // The controller is left out because each row already tries both kinds.
        for (const MenuEdit& edit : AllMenuEdits())
            if (edit.Setting->Name != "playerControllerType") tryAll({&edit, 1});
    }
    state.counters["differences"] = differences;
}
// One iteration is a whole table, and the two arguments give one table for each kind of bullets.
BENCHMARK(DeedsInBothWorlds)->DenseRange(0, 1)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
