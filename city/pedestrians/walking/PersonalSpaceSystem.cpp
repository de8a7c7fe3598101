#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/pedestrians/walking/Passers.h"
#include "city/utility/VectorExtensions.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

constexpr float Foresight = 1.5f;  // seconds for which people see each other coming
constexpr float Reach = 4;         // metres from which they do

struct Walker {
    Entity Self;
    Vec3 Position, Right, Velocity;
    float Radius;
    float ToAim;  // metres
};

// Those who stand in a walker's way, mostly in a talk. He goes round all who are close together, and not between them.
class Standers {
public:
    // A place beside the walker's line and along it.
    void Add(float aside, float ahead) {
        if (count_ < std::size(all_)) all_[count_++] = {aside, ahead, false};
    }
    struct WaysRound {
        float Left = 0, Right = 0;  // how far to the right the walker's line would have to lie: one is negative
        float Ahead = 0;            // metres to the first of them
    };
    std::optional<WaysRound> Find(float clearance) {
        constexpr float Gap = 0.5f;  // between two free ways, through which nobody squeezes
        WaysRound found{.Ahead = INFINITY};
        for (bool hasGrown = true; hasGrown;) {
            hasGrown = false;
            const float gap = std::isinf(found.Ahead) ? 0 : Gap;
            for (One& one : std::span(all_).first(count_)) {
                const float left = one.Aside - clearance, right = one.Aside + clearance;
                if (one.IsCounted || left >= found.Right + gap || right <= found.Left - gap) continue;
                one.IsCounted = hasGrown = true;
                found = {std::min(found.Left, left), std::max(found.Right, right), std::min(found.Ahead, one.Ahead)};
            }
        }
        return std::isinf(found.Ahead) ? std::nullopt : std::optional(found);
    }

private:
    struct One {
        float Aside, Ahead;
        bool IsCounted;
    };
    One all_[12];
    size_t count_ = 0;
};

// What others ask of a walker.
struct Yielding {
    Vec3 Apart{0, 0, 0};  // metres: it is too near
    float Aside = 0;      // m/s to the right, or they would meet
    std::optional<Standers::WaysRound> Round;

    bool IsNeeded() const { return Aside != 0 || Apart != Zero || Round; }
};

// A pedestrian leaves half of it to the other one. A player or an officer looks after nobody.
float ShareOf(const NpcHashEntityComponent& other) { return other.IsCharacter ? 1 : 0.5f; }

void KeepApart(const Walker& walker, const NpcHashEntityComponent& other, const Vec3& way, Yielding& yielding) {
    const float space = walker.Radius + other.ColliderRadius, distance = Length(way);
    if (distance >= space) return;
    const Vec3 away = distance > 0 ? way / -distance : walker.Self < other.Entity ? Right : -Right;
    yielding.Apart += away * ((space - distance) * ShareOf(other));
}

// At the moment when the two will be nearest. People who would meet face to face pass on the right.
void PassBy(const Walker& walker, const PassingCharacter& other, float share, Yielding& yielding) {
    constexpr float FaceToFace = 0.05f, Soonest = 0.3f;
    const Vec3 way = Flat(other.Position - walker.Position), approach = walker.Velocity - other.Velocity;
    const float speedSQ = LengthSquared(approach), seconds = speedSQ > 0 ? Dot(way, approach) / speedSQ : 0;
    if (seconds <= 0 || seconds > Foresight) return;
    const Vec3 nearest = way - approach * seconds;
    const float missing = walker.Radius + other.Radius - Length(nearest), side = Dot(nearest, walker.Right);
    if (missing > 0) yielding.Aside += (side > FaceToFace ? -1.0f : 1.0f) * missing * share / std::max(seconds, Soonest);
}

// Another pedestrian, who stands there or comes towards the walker.
void GetPast(const Walker& walker, const NpcHashEntityComponent& other, const Vec3& way, Standers& standers,
             Yielding& yielding) {
    const float ahead = Dot(way, NormalizedSafe(walker.Velocity));
    if (ahead <= 0) return;
    if (other.Velocity != Zero)
        PassBy(walker, {other.Position, other.Velocity, other.ColliderRadius}, ShareOf(other), yielding);
    else if (ahead < walker.ToAim) standers.Add(Dot(way, walker.Right), ahead);
}

Yielding YieldTo(const PeopleGrid& people, std::span<const PassingCharacter> passers, const Walker& walker) {
    constexpr float SameFloor = 1.5f;
    Yielding yielding;
    Standers standers;
    people.Near(walker.Position, Reach, [&](const NpcHashEntityComponent& other) {
        const Vec3 way = other.Position - walker.Position;
        if (LengthSquared(Flat(way)) > Reach * Reach || std::abs(way.y) > SameFloor || other.Entity == walker.Self)
            return false;
        KeepApart(walker, other, Flat(way), yielding);
        if (!other.IsCharacter) GetPast(walker, other, Flat(way), standers, yielding);
        return false;
    });
    // A runner would be through the reach in half a second. His steps are heard from behind, too.
    for (const PassingCharacter& passer : passers)
        if (std::abs(passer.Position.y - walker.Position.y) <= SameFloor) PassBy(walker, passer, /*share=*/1, yielding);
    yielding.Round = standers.Find(2 * walker.Radius);
    return yielding;
}

// The strip between two nodes in which people walk: beside it and behind its ends there may be a wall, or the road.
class Strip {
public:
    Strip(const EntityManager& entities, const DestinationComponent& leg) {
        const auto *from = entities.TryGet<const LocalToWorld>(leg.PreviuosDestinationNode),
                   *to = entities.TryGet<const LocalToWorld>(leg.DestinationNode);
        if (!from || !to) return;
        origin_ = Flat(from->Position);
        const Vec3 way = Flat(to->Position) - origin_;
        length_ = Length(way);
        ahead_ = NormalizedSafe(way);
        start_ = ReachOf(entities, leg.PreviuosDestinationNode, from->Rotation);
        end_ = ReachOf(entities, leg.DestinationNode, to->Rotation);
    }

    const Vec3& Ahead() const { return ahead_; }
    // What is left of a step when it may not lead out of the strip, or a little farther out.
    Vec3 Limit(const Vec3& position, const Vec3& step) const {
        if (length_ == 0) return Zero;
        const Vec3 right = Aside(), offset = Flat(position) - origin_;
        const float along = Dot(offset, ahead_), aside = Dot(offset, right);
        const float width = Lerp(start_.Aside, end_.Aside, std::clamp(along / length_, 0.0f, 1.0f));
        // Who runs across a lawn has room on all sides.
        constexpr float OpenGround = 2;  // metres outside
        if (std::max({std::abs(aside) - width, -start_.Along - along, along - length_ - end_.Along}) > OpenGround) return step;
        return step + right * Excess(aside, Dot(step, right), -width, width) +
               ahead_ * Excess(along, Dot(step, ahead_), -start_.Along, length_ + end_.Along);
    }

    // How much of a step aside it allows.
    float ShareOf(const Vec3& position, const Vec3& step) const {
        return step == Zero ? 1 : Dot(Limit(position, step), step) / LengthSquared(step);
    }

private:
    static float Excess(float from, float step, float least, float most) {
        return std::clamp(step, std::min(least - from, 0.0f), std::max(most - from, 0.0f)) - step;
    }
    // From a node's middle to the border of the area in which people choose their aim.
    struct Reach {
        float Along = 0, Aside = 0;
    };
    Reach ReachOf(const EntityManager& entities, Entity node, const Quat& rotation) const {
        const auto* settings = entities.TryGet<const NodeSettingsComponent>(node);
        if (!settings || !settings->HasMovementRandomOffset) return {};
        const float width = settings->MaxPathWidth, height = settings->Height;
        if (settings->NodeShapeType == NodeShapeType::Circle) return {width, width};
        const auto towards = [&](const Vec3& direction) {
            return (std::abs(Dot(rotation * Right, direction)) * width +
                    std::abs(Dot(rotation * Forward, direction)) * height) /
                   2;
        };
        return {towards(ahead_), towards(Aside())};
    }
    Vec3 Aside() const { return {ahead_.z, 0, -ahead_.x}; }

    Vec3 origin_{0, 0, 0}, ahead_{0, 0, 0};
    float length_ = 0;
    Reach start_, end_;
};

}  // namespace

// People in view keep a shoulder's width: they pass each other, and step away from who stands too near. So does who flees,
// wherever it is, or a group would come into view as one body.
struct PersonalSpaceSystem : System {
    template <typename... TFilter>
    using People = Query<LocalTransform, const PedestrianMovementSettings, const CircleColliderComponent,
                         const DestinationComponent, const NavAgentSteeringComponent, On<AliveTag>, NotOn<HasCollisionTag>,
                         Absent<CustomMovementTag>, Absent<CustomLocomotionTag>, TFilter...>;
    People<On<InViewOfCameraTag>> seen_;
    People<On<ScaryRunningTag>, NotOn<InViewOfCameraTag>> fleeing_;
    Singleton<NpcHashMap> everybody_;
    Passers passers_;

    void OnUpdate() override {
        passers_.Find();
        const PeopleGrid& everybody = *everybody_->NpcMultiHashMap;
        const float seconds = Time().Delta;
        const auto keepApart = [&](Entity person, LocalTransform& at, const PedestrianMovementSettings& movement,
                                   const CircleColliderComponent& collider, const DestinationComponent& leg,
                                   const NavAgentSteeringComponent& steering) {
            const float speed = movement.CurrentMovementSpeed;
            const float toAim = Length(Flat(leg.Value - at.Position));
            Yielding yielding = YieldTo(everybody, passers_.Found(),
                                        {person, at.Position, at.Right(), at.Forward() * speed, collider.Radius, toAim});
            if (!yielding.IsNeeded()) return;
            const Strip strip(Entities(), leg);
            if (yielding.Round) yielding.Aside += GoRound(strip, *yielding.Round, speed, at);
            StepApart(strip, yielding.Apart, speed, seconds, at);
            // On the way round a car one goes straight for the corner.
            if (speed > 0 && !steering.HasSteeringTarget()) TurnAside(strip, yielding.Aside, movement, seconds, at);
        };
        seen_.Parallel(keepApart);
        fleeing_.Parallel(keepApart);
    }

    // People who stand only step aside: before a kerb there is the road. Walkers get on through any crowd.
    static void StepApart(const Strip& strip, Vec3 way, float speed, float seconds, LocalTransform& at) {
        constexpr float Rate = 4, Fastest = 1.5f;  // the share of the way that a second makes; m/s
        constexpr float MostBack = 0.5f;           // of the speed
        if (speed <= 0) way -= strip.Ahead() * Dot(way, strip.Ahead());
        Vec3 velocity = VectorExtensions::Capped(way * Rate, Fastest);
        const Vec3 forward = at.Forward();
        velocity += forward * std::max(-MostBack * speed - Dot(velocity, forward), 0.0f);
        at.Position += strip.Limit(at.Position, velocity * seconds);
    }

    // On the side where the way is shorter, unless that leads out of the strip. In m/s to the right.
    static float GoRound(const Strip& strip, const Standers::WaysRound& ways, float speed, const LocalTransform& at) {
        constexpr float Soonest = 0.3f;
        const float left = strip.ShareOf(at.Position, at.Right() * ways.Left),
                    right = strip.ShareOf(at.Position, at.Right() * ways.Right);
        const bool isLeftShorter =
            -ways.Left<ways.Right, goesLeft = std::abs(left - right)> 0.1f ? left > right : isLeftShorter;
        return (goesLeft ? ways.Left : ways.Right) / std::max(ways.Ahead / speed, Soonest);
    }

    // They walk where they face, and turn back towards their aim by themselves.
    static void TurnAside(const Strip& strip, float aside, const PedestrianMovementSettings& movement, float seconds,
                          LocalTransform& at) {
        constexpr float MostAside = 0.5f;  // of the speed
        const float share = std::clamp(aside / movement.CurrentMovementSpeed, -MostAside, MostAside);
        const Vec3 step = at.Right() * share;
        if (Dot(strip.Limit(at.Position, step), step) < LengthSquared(step) / 2) return;  // there is no room on that side
        at.Rotation = AngleAxis(share * movement.RotationSpeed * seconds * RadiansToDegrees, Up) * at.Rotation;
    }
};
SYSTEM(PersonalSpaceSystem).In<EarlyJobGroup>();

}  // namespace city
