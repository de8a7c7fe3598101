#include "city/core/Components.h"
#include "city/core/EntityPools.h"
#include "city/core/Ground.h"
#include "city/core/HybridEntity.h"
#include "city/ground/HousesInView.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Health.h"
#include "city/player/MotionInputs.h"
#include "city/player/aiming/Targets.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

namespace city {

namespace {

// People and cars as entities. One of them may have gone since the last frame.
Target FindEntity(const BulletWayComponent& sight, float beside, std::span<const Entity> seenThrough) {
    const World* world = World::FindDefault();
    const BulletHit hit = world ? FindInSight(world->Entities(), sight, FactionType::Player, beside, seenThrough) : BulletHit();
    const auto* at = hit.Target ? world->Entities().TryGet<LocalToWorld>(hit.Target) : nullptr;
    if (!at) return {};
    const auto* velocity = world->Entities().TryGet<VelocityComponent>(hit.Target);
    return {at->Position, velocity ? velocity->Value : Zero, hit.Share};
}

// Characters have an entity that moves them.
Vec3 VelocityOf(const SceneObject& object) {
    if (const auto* body = object.Get<RigidBody>()) return body->Velocity();
    const World* world = World::FindDefault();
    const auto* velocity = world ? world->Entities().TryGet<VelocityComponent>(EntityOf(object)) : nullptr;
    return velocity ? velocity->Value : Zero;
}

Target TargetAt(const SceneObject& object, float share) {
    const auto* health = object.Get<IHealth>();
    const auto* side = object.Get<IFactionProvider>();
    if (!health || !health->IsAlive() || !side || !CanHit(FactionType::Player, side->FactionType())) return {};
    return {.Middle = object.Position(), .Velocity = VelocityOf(object), .Share = share, .Object = &object};
}

bool IsHullOf(const SceneObject& object, Entity car) {
    const World* world = World::FindDefault();
    const auto* link = world ? world->Entities().TryGet<SceneObjectLink>(car) : nullptr;
    return link && link->Object.Get() == &object;
}

}  // namespace

Target FindObject(const BulletWayComponent& way, float beside, std::span<const Entity> seenThrough) {
    const Vec3 ahead = way.To - way.From;
    const float length = Length(ahead);
    const QueryFilter solid{.Triggers = false};
    for (const Hit& hit :
         beside > 0 ? CastSphereAll(way.From, beside, ahead, length, solid) : CastRayAll(way.From, ahead, length, solid)) {
        if (std::ranges::any_of(seenThrough, [&](Entity car) { return IsHullOf(*hit.Object, car); })) continue;
        if (const Target target = TargetAt(*hit.Object, hit.Distance / length); target.Share <= 1) return target;
    }
    return {};
}

namespace {

// Whoever leans out of a car's window. A shot at the ground behind him would fly past both.
Target FindSeated(Stage& stage, const BulletWayComponent& sight) {
    constexpr float HalfWidth = 0.5f;  // metres
    constexpr float InCar = 1;         // metres at most from where one looks into the box that stands for his car
    const Vec3 way = sight.To - sight.From;
    Target nearest;
    for (const CarSlots* seats : stage.FindAll<CarSlots>()) {
        for (const Ref<CarSlot>& seat : seats->carSlots) {
            const auto* person = seat ? dynamic_cast<const NpcInCar*>(seat->NpcInCar()) : nullptr;
            const std::optional<Vec3> chest = person ? person->Chest() : std::nullopt;
            if (!chest) continue;
            const float there = Dot(*chest - sight.From, way) / LengthSquared(way), share = there - InCar / Length(way);
            if (share < 0 || share >= nearest.Share || Distance(sight.From + way * there, *chest) > HalfWidth) continue;
            const Target car = TargetAt(seats->Owner(), share);
            if (car.Share <= 1) nearest = {*chest, car.Velocity, share, /*Inwards=*/INFINITY};
        }
    }
    return nearest;
}

// Arms, weapons and hats reach out of the body that a bullet strikes. A mouse that points at nothing but these means the body.
Target FindTarget(Stage& stage, const BulletWayComponent& sight, std::span<const Entity> seenThrough) {
    constexpr float Arm = 0.2f;  // metres
    const auto find = [&](float beside) {
        return std::ranges::min(FindEntity(sight, beside, seenThrough), FindObject(sight, beside, seenThrough), {},
                                &Target::Share);
    };
    const Target met = std::ranges::min(find(0), FindSeated(stage, sight), {}, &Target::Share);
    return met.Share <= 1 ? met : find(Arm);
}

// The picture thins out what hides the player, and one points at what stands behind it.
std::vector<Entity> FindSeenThrough(const SceneCamera& camera) {
    const World* world = World::FindDefault();
    const std::optional<PlayerInView> player = camera.Player();
    if (!world || !player) return {};
    return FindHiding(world->Entities(), {camera.Owner().Position(), player->Chest()});
}

// The foot of a wall is a place: who stands at the wall and points along it shoots along it. Higher up, and on roofs, one
// points in a direction, which the ground shows that one would see there without the house. A wall beside the player reaches
// past him to the eye, and is no way to shoot backwards.
Vec3 GroundAtHouse(const SceneCamera& camera, const HousePoint& house, const Vec3& groundBehind) {
    constexpr float BeforeWall = 0.3f, Low = 1.5f, High = 4;  // metres
    const Vec3 foot = OnGround(house.Place + house.Outward * BeforeWall), ahead = Flat(camera.Owner().Forward());
    float share = (house.Place.y - foot.y - Low) / (High - Low);
    const float depth = Dot(groundBehind - foot, ahead);
    if (const std::optional<PlayerInView> player = camera.Player(); player && depth > 0)
        share = std::max(share, Dot(player->Feet - foot, ahead) / depth);
    return OnGround(Lerp(foot, groundBehind, std::clamp(share, 0.0f, 1.0f)));
}

}  // namespace

PointedAt FindUnderMouse(const SceneCamera& camera) {
    constexpr float Farthest = 200;
    const Input& input = Input::Current();
    const std::optional<Vec2> mouse = input.CursorPosition();
    if (!mouse || !input.IsHeld(MouseButton::Left) || ui::IsMousePressingElement()) return {};
    const ViewRay ray = camera.RayThroughScreen(*mouse);
    const auto ground = CastRay(ray.Origin, ray.Direction, Farthest, {.Layers = Layers::MaskOf({"Ground"}), .Triggers = false});
    const float toPlane = ray.Direction.y < 0 ? std::min(-ray.Origin.y / ray.Direction.y, Farthest) : Farthest;
    const Vec3 end = ground ? ground->Point : ray.Origin + ray.Direction * toPlane;
    BulletWayComponent sight{ray.Origin, end};
    const std::optional<HousePoint> house = FindHouseInPicture(camera, sight.From, sight.To);
    if (house) sight.To = house->Place;

    const Target target = FindTarget(camera.GetStage(), sight, FindSeenThrough(camera));
    if (target.Share > 1 && house) return {GroundAtHouse(camera, *house, end)};
    // Behind a car one sees the sky, too: a shot there flies that way.
    if (target.Share > 1) return {ground ? sight.To : Flat(sight.To)};
    const Vec3 place = Flat(Lerp(sight.From, sight.To, target.Share)), toMiddle = Flat(target.Middle) - place;
    const Vec3 inside = place + NormalizedSafe(toMiddle) * std::min(target.Inwards, Length(toMiddle));
    return {OnGround(inside + Up * target.Middle.y), target.Velocity};
}

}  // namespace city
