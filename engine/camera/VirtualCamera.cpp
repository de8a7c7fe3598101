#include "engine/camera/VirtualCamera.h"

#include "engine/base/Damping.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/Furniture.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(VirtualCamera) {
    using T = VirtualCamera;
    field("follow", &T::follow);
    field("lookAt", &T::lookAt);
    field("priority", &T::priority).Help("The highest is live, and of equal ones the last that was switched on");
    field("fieldOfView", &T::fieldOfView).Range(1, 179).Unit("degrees");
    field("offset", &T::offset).Unit("m").Help("From what it follows");
    field("turnsWithTarget", &T::turnsWithTarget).Help("The offset does, and the view while there is nothing to look at");
    field("damping", &T::damping).Range(0, 60).Unit("s").Help("In which it catches up with what it follows");
    field("obstacleLayers", Named<Layers::Names>(&T::obstacleLayers)).Help("What may not hide its target");
    field("targetSize", &T::targetSize).Unit("m").Help("Width, height and length: what hides them thins out");
}

COMPONENT(OrbitCamera) {
    field.Base<VirtualCamera>();
    field("horizontalAxis", &OrbitCamera::horizontalAxis).Unit("degrees");
    field("verticalAxis", &OrbitCamera::verticalAxis).Range(0, 1);
    field("bottomRing", &OrbitCamera::bottomRing).Unit("m").Help("Radius and height");
    field("middleRing", &OrbitCamera::middleRing).Unit("m");
    field("topRing", &OrbitCamera::topRing).Unit("m");
}

COMPONENT(TrailingCamera) {
    field.Base<VirtualCamera>();
    field("lookOffset", &TrailingCamera::lookOffset).Unit("m").Help("From its target to the point that it looks at");
    field("nearest", &TrailingCamera::nearest).Unit("m").Help("From its target to where it is before a wall");
}

COMPONENT(ChaseCamera) {
    field.Base<TrailingCamera>();
    field("turnDamping", &ChaseCamera::turnDamping).Range(0, 60).Unit("s").Help("In which it comes round behind its target");
}

COMPONENT(LeashCamera) { field.Base<TrailingCamera>(); }

COMPONENT(CameraNoise) {
    field("amplitudeGain", &CameraNoise::amplitudeGain).Range(0, 100);
    field("frequencyGain", &CameraNoise::frequencyGain).Range(0, 100);
    field("shift", &CameraNoise::shift).Unit("m").Help("At a gain of 1");
    field("turn", &CameraNoise::turn).Unit("degrees").Help("At a gain of 1");
}

COMPONENT(CameraDirector) {
    field("blendSeconds", &CameraDirector::blendSeconds).Range(0, 60).Unit("s").Help("0 cuts");
    field.Order(10000);  // late hooks turn what the cameras follow
}

namespace {

PerPeer<uint64_t> switches;

float SmoothStep(float share) { return share * share * (3 - 2 * share); }

// Perlin noise along a line, from -1 to 1.
float Noise(double at, uint32_t channel) {
    const double cell = std::floor(at);
    const auto share = static_cast<float>(at - cell);
    const auto slope = [&](uint32_t ahead) {
        return RandomGenerator::FromIndex((static_cast<uint32_t>(cell) + ahead) * 8 + channel).NextFloat(-2, 2);
    };
    return Lerp(slope(0) * share, slope(1) * (share - 1), SmoothStep(share));
}

}  // namespace

// One camera

Vec3 LargerThanSaloon(const Vec3& size) { return glm::max(size - SaloonSize, Zero); }

void VirtualCamera::OnEnable() {
    switchedOn_ = ++*switches;
    followed_ = nullptr;
}

void VirtualCamera::Cut() {
    wantsCut_ = true;
    followed_ = nullptr;
}

CameraPose VirtualCamera::Advance(float seconds) {
    CameraPose pose{Owner().Position(), Owner().Rotation(), fieldOfView};
    if (follow) {
        const bool isNew = std::exchange(followed_, follow) != follow;
        const Vec3 before = isNew ? follow->Position() : anchor_;
        anchor_ = Lerp(before, follow->Position(), DampedShare(damping, seconds));
        pose.Position = PlaceFor({*follow, anchor_, anchor_ - before, isNew, seconds});
        if (turnsWithTarget) pose.Rotation = follow->Rotation();
    }
    const Vec3 way = lookAt ? PointToLookAt(*lookAt) - pose.Position : Zero;
    if (LengthSquared(way) > 1e-6f) {  // otherwise it stands where it is to look at
        // Straight up or down there is no heading, so the picture's upper edge keeps the one that it had.
        const bool isVertical = LengthSquared(Flat(way)) < 1e-6f;
        pose.Rotation = isVertical ? FromEuler({way.y > 0 ? -90 : 90, ToEuler(pose.Rotation).y, 0}) : LookRotation(way);
    }
    Owner().SetPositionAndRotation(pose.Position, pose.Rotation);
    if (CameraNoise* noise = Owner().Get<CameraNoise>(); noise && noise->Enabled()) noise->Shake(pose, seconds);
    return pose;
}

constexpr float BackingOut = 0.8f, ComingNear = 0.05f;  // seconds
constexpr float Behind = 1.9f;                          // metres: from nearer he would fill the picture

static float HeadingOf(const Vec3& way) { return ToEuler(LookRotation(way)).y; }

// An obstacle pulls it in at once, and lets it out slowly. Along a wall it keeps off a little, or each door would fill the
// picture.
Vec3 VirtualCamera::PlaceFor(const Following& now) {
    constexpr float Leaning = 0.12f;                                      // of the room that it has, for each metre of its arm
    constexpr float FastestIn = 5, FastestOut = 4, FastestOnStairs = 12;  // m/s
    constexpr float FastestInForADegree = 0.15f;                          // metres: who turns the view expects it to move
    const Vec3 wanted = now.Anchor + OffsetFrom(now.Target);
    if (obstacleLayers == 0) return wanted;
    const Vec3 seen = lookAt ? lookAt->Position() : now.Target.Position();
    const Vec3 right = now.Target.Rotation() * Right, aside = turnsWithTarget ? right * offset.x : Zero;
    Vec3 place = wanted, nearest = seen;
    if (aside != Zero) {
        constexpr float OverHead = 0.35f, Close = 0.65f;  // metres; a share
        ChooseShoulder(now, seen, aside);
        const Vec3 over = now.Target.Up() * (OverHead * (1 - std::abs(shoulder_)));
        place += over - aside * (1 - shoulder_) + right * (Leaning * Length(offset) * aside_);
        nearest += over + aside * (shoulder_ * Close);  // beside its target, not inside, but so that he is still in the picture
    }
    const float free = std::min(FreeShare(seen, place), FreeShare(nearest, place));
    const float onStairs = ShareOnStairs(now, seen, place);
    const float foreseen = std::min(aside == Zero ? free : std::min(free, ForeseenShare(seen, place - seen)), onStairs);
    const float catchingUp = foreseen < reach_ ? ComingNear : BackingOut;
    const float heading = HeadingOf(now.Target.Forward()), turned = std::abs(DeltaAngle(headingBefore_, heading));
    headingBefore_ = heading;
    const float in = (onStairs < 1 ? FastestOnStairs : FastestIn) * now.Seconds + FastestInForADegree * turned,
                out = FastestOut * now.Seconds;
    const float next = Lerp(reach_, foreseen, DampedShare(catchingUp, now.Seconds)),
                arm = std::max(Distance(nearest, place), 0.01f);
    reach_ = now.IsNew ? foreseen : std::min(free, std::clamp(next, reach_ - in / arm, reach_ + out / arm));
    leavesOut_.clear();
    if (aside == Zero) return Lerp(nearest, place, reach_);
    const float least = LeastReach(now, seen, nearest, place);
    place = Lerp(nearest, place, std::max(reach_, least));
    const bool isInWall = least > reach_;
    if (isInWall)
        for (const Hit& hit : BetweenEyeAnd(seen, place, right)) leavesOut_.emplace_back(hit.Object);
    aside_ = Lerp(aside_, isInWall ? 0 : RoomAside(place, right), now.IsNew ? 1 : DampedShare(BackingOut, now.Seconds));
    return place;
}

// What is about to get between when the view turns pulls it in beforehand, the more the nearer it is: so it doesn't leap.
float VirtualCamera::ForeseenShare(const Vec3& from, const Vec3& arm) const {
    constexpr float First = 2, Growth = 1.7f, Foresight = 25;  // degrees, but the second
    float share = 1;
    for (float turn = First; turn < Foresight * share; turn *= Growth) {
        for (const float side : {-turn, turn})
            share = std::min(share, FreeShare(from, from + AngleAxis(side, Up) * arm) + turn / Foresight);
    }
    return share;
}

// Whoever goes down stairs soon has the floor that he came from between the eye and his head. So it comes near before he does.
float VirtualCamera::ShareOnStairs(const Following& now, const Vec3& seen, const Vec3& place) const {
    constexpr float Foresight = 0.8f, Ahead = 0.05f;  // seconds
    constexpr float Height = 5, Kerb = 0.25f;         // metres
    const bool climbs = now.Step.y > 0.1f * Length(Flat(now.Step));
    const Vec3 velocity = now.Seconds > 0 && !climbs ? Flat(now.Step) / now.Seconds : Zero;
    const QueryFilter solid{.Layers = obstacleLayers, .Triggers = false, .WorldOf = follow.Get()};
    const std::optional<Hit> ground = velocity != Zero ? CastRay(seen, -Up, Height, solid) : std::nullopt;
    float share = 1;
    for (float ahead = Ahead; ground && ahead < Foresight * share; ahead += Ahead) {
        const Vec3 way = velocity * ahead;
        const std::optional<Hit> there = CastRay(seen + way, -Up, Height, solid);
        const float drop = there ? there->Distance - ground->Distance : 0;
        if (drop < Kerb) continue;
        share = std::min(share, FreeShare(seen + way - Up * drop, place + way - Up * drop) + ahead / Foresight);
    }
    return share;
}

// With his back to a house or a container its target would leave the picture. So the eye stays behind him, and the picture is
// drawn without that thing. What he stands on can't be left out, nor what is drawn together with others.
float VirtualCamera::LeastReach(const Following& now, const Vec3& seen, const Vec3& nearest, const Vec3& farthest) {
    constexpr float Early = 0.5f, Coming = 0.3f, Steep = 0.3f, Height = 2.5f;  // metres, but the second: seconds
    constexpr float OverHead = 0.7f;  // of the distance: he is in the middle of the picture
    const float least = Behind * Lerp(OverHead, 1, std::min(std::abs(shoulder_), 1.0f));
    const float length = Distance(nearest, farthest), share = std::min(least / std::max(length, 0.01f), 1.0f);
    if (reach_ * length > least + Early) return inWall_ = 0;
    const QueryFilter solid{.Layers = obstacleLayers, .Triggers = false, .WorldOf = follow.Get()};
    const std::optional<Hit> floor = CastRay(seen, -Up, Height, solid);
    const auto mayGo = [&](const Hit& hit) {
        const SolidBounds bounds = hit.Collider->Bounds();
        const Vec3 size = bounds.Max - bounds.Min;
        const bool isBelowStep = hit.Normal.y < 0 && std::max(size.x, size.z) <= WidestFurniture;
        const bool isFloor = floor && floor->Object == hit.Object;  // or he would stand in the air
        return !isFloor && (isBelowStep || std::abs(hit.Normal.y) < Steep) && hit.Object->GetInChildren<MeshRenderer>();
    };
    const bool isClear =
        std::ranges::all_of(BetweenEyeAnd(seen, Lerp(nearest, farthest, share), now.Target.Rotation() * Right), mayGo);
    inWall_ = now.IsNew ? isClear : Lerp(inWall_, isClear ? 1.0f : 0.0f, DampedShare(Coming, now.Seconds));
    return share * inWall_;
}

// Scenery that hides its target or the street beside him, such as the next house of a row.
std::vector<Hit> VirtualCamera::BetweenEyeAnd(const Vec3& seen, const Vec3& eye, const Vec3& right) const {
    constexpr float Elbow = 0.9f, Arm = 0.35f, Lens = 0.1f, Skin = 0.12f;  // metres
    const QueryFilter obstacles{.Layers = obstacleLayers, .Triggers = false, .WorldOf = follow.Get()};
    std::vector<Hit> hits = CastRayAll(seen, eye - seen, Distance(seen, eye) + Lens, obstacles);
    for (const float side : {-1, 1}) {
        // The wall beside him stays, unless it hides his arm.
        const float room = std::max(Elbow * FreeShare(seen, seen + right * (side * Elbow)), Arm);
        const Vec3 way = seen + right * (side * room) - eye;
        std::ranges::copy(CastRayAll(eye, way, Length(way) - Skin, obstacles), std::back_inserter(hits));
    }
    std::erase_if(hits, [](const Hit& hit) {
        const RigidBody* body = hit.Collider->AttachedBody();
        return body && !body->IsKinematic();
    });
    return hits;
}

// Beside a wall it looks over the other shoulder, and between two over the head: what its target faces stays in view.
void VirtualCamera::ChooseShoulder(const Following& now, const Vec3& seen, const Vec3& aside) {
    constexpr float Gap = 0.1f;  // of the way to the side, or it would touch the wall from there on
    const Vec3 back = NormalizedSafe(OffsetFrom(now.Target) - aside) * Behind;
    const Vec3 behind = seen + back * (FreeShare(seen, seen + back) / 2);  // a wall that runs askew leaves less room there
    const auto roomFrom = [&](const Vec3& from, float side) {
        return std::max(0.0f, FreeShare(from, from + aside * (side * (1 + Gap))) * (1 + Gap) - Gap);
    };
    const auto roomAt = [&](float side) { return std::min(roomFrom(seen, side), roomFrom(behind, side)); };
    constexpr float Enough = 0.6f, Patience = 0.5f;  // seconds: it is soon past a trunk
    const float own = roomAt(1), other = own < 1 || shoulder_ < 0 ? roomAt(-1) : 1;
    const bool isOver = shoulder_ < 0;
    const bool wouldChange = isOver ? own >= 1 || other < std::min(own, Enough) : own < std::min(other, Enough);
    wantsToChange_ = wouldChange ? wantsToChange_ + now.Seconds : 0;
    const bool changes = wouldChange && (now.IsNew || wantsToChange_ > Patience);
    const float wanted = changes != isOver ? -other : own;
    const float next = now.IsNew ? wanted : Lerp(shoulder_, wanted, DampedShare(BackingOut, now.Seconds));
    shoulder_ = std::clamp(next, -roomFrom(seen, -1), roomFrom(seen, 1));  // a corner behind him comes too suddenly for that
}

Vec3 VirtualCamera::OffsetFrom(const SceneObject& target) { return turnsWithTarget ? target.Rotation() * offset : offset; }

static bool IsFurniture(const Collider& collider) {
    const SolidBounds bounds = collider.Bounds();
    return IsFurniture(bounds.Max - bounds.Min);
}

// Those that the picture leaves out one by one: see SceneCamera::seesPastHousesTo.
static bool IsOfHouses(const Collider& collider) { return collider.Owner().Tag() == "Houses"; }

float VirtualCamera::FreeShare(const Vec3& from, const Vec3& to, Houses houses) const {
    constexpr float Radius = 0.2f;  // around the near plane
    const float length = Distance(from, to);
    const QueryFilter obstacles{.Layers = obstacleLayers, .Triggers = false, .WorldOf = follow.Get()};
    const SceneCamera* main = SceneCamera::Main(GetStage());
    const bool seesThrough = main && main->opensFor && (follow == main->opensFor || follow->IsBelow(*main->opensFor));
    float free = length;
    for (const Hit& hit : CastSphereAll(from, Radius, to - from, length, obstacles)) {
        if (hit.Distance >= free) break;
        const RigidBody* body = hit.Collider->AttachedBody();
        if (body && !body->IsKinematic()) continue;
        if (seesThrough && IsFurniture(*hit.Collider)) continue;
        if (houses == Houses::AreLeftOut && IsOfHouses(*hit.Collider)) continue;
        if (hit.Distance > 0) return hit.Distance / length;
        // What it touches from the start is its target, or the wall at that one's back.
        for (const Hit& ahead : CastRayAll(from, to - from, length, obstacles))
            if (ahead.Collider == hit.Collider) free = std::min(free, std::max(ahead.Distance - Radius, 0.0f));
    }
    return length > 0 ? free / length : 1;
}

float VirtualCamera::RoomAside(const Vec3& place, const Vec3& right) const {
    constexpr float Elbow = 2.2f;  // metres that it likes to have on either side
    return Elbow * (FreeShare(place, place + right * Elbow) - FreeShare(place, place - right * Elbow));
}

Vec3 OrbitCamera::OffsetFrom(const SceneObject&) {
    verticalAxis = std::clamp(verticalAxis, 0.0f, 1.0f);
    horizontalAxis = DeltaAngle(0, horizontalAxis);
    const float off = 2 * verticalAxis - 1;  // on the parabola through the rings
    const Vec2 ring =
        middleRing + (topRing - bottomRing) * (off / 2) + ((topRing + bottomRing) / 2.0f - middleRing) * (off * off);
    return AngleAxis(horizontalAxis, Up) * (offset + Vec3(0, ring.y, -ring.x));
}

void TrailingCamera::Cut() {
    VirtualCamera::Cut();
    heading_.reset();
}

// From a little above the ground, where it looks up until its target is low in the picture, to almost straight above that.
constexpr float LowestElevation = 8, HighestElevation = 70, FarthestUp = 10;  // degrees

void TrailingCamera::SuitVehicle(const Vec3& size) {
    roof_ = size.y;
    larger_ = LargerThanSaloon(size);
    targetSize = PlayerInView::Car + larger_;
}

// A high roof hides what drives right before it, unless one looks down steeply. So the arm also rises by more than the roof.
Vec3 TrailingCamera::Arm() const {
    constexpr float OverRoof = 3.8f, Behind = 0.6f;  // shares of what is more than in a saloon
    return offset + Vec3(0, OverRoof * larger_.y, -Behind * larger_.z);
}

float TrailingCamera::Elevation() const {
    const Vec3 arm = Arm();
    return std::atan2(arm.y, -arm.z) * RadiansToDegrees;
}

void TrailingCamera::TurnByHand(Vec2 degrees) {
    if (heading_) *heading_ += degrees.x;
    Tilt(degrees.y);
    isTurnedByHand_ = true;
}

void TrailingCamera::Tilt(float degrees) {
    const float most = Elevation() - LowestElevation + FarthestUp, least = Elevation() - HighestElevation;
    tilt_ = std::clamp(tilt_ + degrees, std::min(least, 0.0f), std::max(most, 0.0f));
}

// Who looks up has it sink behind its target.
Vec3 TrailingCamera::OffsetFrom(const SceneObject&) {
    const float sinking = std::min(tilt_, std::max(Elevation() - LowestElevation, 0.0f));
    return Facing() * AngleAxis(-sinking, Right) * Arm();
}

Quat TrailingCamera::Facing() const { return AngleAxis(*heading_, Up) * AngleAxis(dive_, Right); }

Vec3 TrailingCamera::PlaceFor(const Following& now) {
    constexpr float Levels = 0.7f, MostLevelled = 20;  // a share of how steeply it looks down, and degrees
    if (!heading_) heading_ = ToEuler(now.Target.Rotation()).y;
    if (!std::exchange(isTurnedByHand_, false)) heading_ = DeltaAngle(0, *heading_ + TurnAfter(now, *heading_));
    const Quat heading = AngleAxis(*heading_, Up);
    const Vec3 right = heading * Right, wanted = now.Anchor + OffsetFrom(now.Target);
    const Vec3 shoulder = Shoulder(now, heading), arm = wanted + right * aside_ - shoulder;
    GlideAlong(arm, shoulder, now);
    const Vec3 place = shoulder + arm * room_;
    if (obstacleLayers != 0) {
        aside_ =
            Lerp(aside_, seesPastHousesTo_ ? 0 : RoomAside(place, right), now.IsNew ? 1 : DampedShare(BackingOut, now.Seconds));
    }

    // From its target's shoulder one wants to see the street, and not the pavement.
    const Vec3 ahead = now.Anchor + Facing() * lookOffset - wanted;
    const float down = std::atan2(-ahead.y, Length(Flat(ahead))) * RadiansToDegrees;
    const float levelled = std::clamp(Levels * down, 0.0f, MostLevelled) * (1 - std::sqrt(room_));
    const float upwards = std::max(tilt_ - Elevation() + LowestElevation, 0.0f);
    seenAt_ = place + AngleAxis(-upwards - levelled, right) * ahead;
    return place;
}

// It changes over the head, and only when the other side has clearly more room.
Vec3 TrailingCamera::Shoulder(const Following& now, const Quat& heading) {
    constexpr float OverHead = 0.35f, Roof = 0.4f, Gap = 0.2f, Enough = 0.8f;  // metres, but the last: a share
    const Vec3 neck = now.Anchor + heading * Vec3(0, std::max(nearest.y, roof_ + Roof), nearest.z);
    if (nearest.x == 0) return neck;
    const Vec3 aside = heading * Right * nearest.x;
    if (obstacleLayers != 0) {
        const auto roomAt = [&](float side) { return FreeShare(neck, neck + aside * (side * (1 + Gap))); };
        const float own = side_ < 0 ? -1.0f : 1.0f, room = roomAt(own), other = room < Enough ? roomAt(-own) : 0;
        const float wanted = other > room ? -own * other : own * room;
        side_ = now.IsNew ? wanted : Lerp(side_, wanted, DampedShare(BackingOut, now.Seconds));
        side_ = own * std::min(own * side_, room);  // never within the wall that comes near
    }
    return neck + aside * side_ + Up * (OverHead * (1 - std::abs(side_)));
}

// With his back to a house its target stays in view: the eye is in or behind that, and the picture is drawn without it.
TrailingCamera::Room TrailingCamera::SeePastHouses(const Vec3& arm, const Vec3& shoulder, const Following& now) {
    constexpr float Least = 0.6f, Enough = Least + 0.1f;  // of its arm, or it would look over its target's head
    constexpr float Patience = 0.4f;                      // seconds: houses don't come and go at each gap
    Room room = RoomFor(arm, shoulder, Houses::Hide);
    freeFor_ = room.Free < Enough ? 0 : freeFor_ + now.Seconds;
    const bool wasHidden = seesPastHousesTo_ && !now.IsNew && freeFor_ < Patience;
    seesPastHousesTo_.reset();
    if (room.Foreseen >= Enough && !wasHidden) return room;
    const Room past = RoomFor(arm, shoulder, Houses::AreLeftOut);
    if (past.Free > room.Free && (room.Free < Least || wasHidden)) {
        seesPastHousesTo_ = now.Target.Position();
        room.Free = past.Free;
    }
    return {room.Free, std::max(room.Foreseen, std::min({room.Free, past.Foreseen, Least}))};
}

// It comes in no faster than one can follow, unless a wall would get between. Who turns the view expects it to move.
void TrailingCamera::GlideAlong(const Vec3& arm, const Vec3& shoulder, const Following& now) {
    constexpr float SlowlyOut = 1.6f;                            // seconds
    constexpr float FastestIn = 12, FastestInForADegree = 0.3f;  // m/s; metres
    const float turned = std::abs(DeltaAngle(std::exchange(headingBefore_, *heading_), *heading_));
    if (obstacleLayers == 0) return;
    const auto [free, foreseen] = SeePastHouses(arm, shoulder, now);
    if (now.IsNew) {
        room_ = foreseen;
        return;
    }
    const float most = (FastestIn * now.Seconds + FastestInForADegree * turned) / std::max(Length(arm), 1e-3f);
    const float next = Lerp(room_, foreseen, DampedShare(foreseen < room_ ? ComingNear : SlowlyOut, now.Seconds));
    room_ = std::min(std::max(next, room_ - most), free);
}

// A corner that is about to get between pulls it in beforehand, the more the nearer it is to the arm: so the eye never leaps.
TrailingCamera::Room TrailingCamera::RoomFor(const Vec3& arm, const Vec3& shoulder, Houses houses) const {
    constexpr float First = 1, Growth = 1.7f, Foresight = 45;  // degrees, but the second
    const float free = FreeShare(shoulder, shoulder + arm, houses);
    float share = free;
    for (float aside = First; aside < Foresight * share; aside *= Growth) {
        for (const float side : {-aside, aside}) {
            const Vec3 there = shoulder + AngleAxis(side, Up) * arm;
            share = std::min(share, FreeShare(shoulder, there, houses) + aside / Foresight);
        }
        // The edge of a bridge that he has gone below. A ceiling above the eye may stay there.
        const Vec3 steeper = AngleAxis(aside, Cross(arm, Up)) * arm;
        const float below = FreeShare(shoulder, shoulder + steeper, houses);
        if (below * steeper.y < arm.y) share = std::min(share, below + aside / Foresight);
    }
    return {free, share};
}

Vec3 TrailingCamera::PointToLookAt(const SceneObject&) const { return seenAt_; }

void ChaseCamera::TurnByHand(Vec2 degrees) {
    TrailingCamera::TurnByHand(degrees);
    glance_ = DeltaAngle(0, glance_ + degrees.x);
}

float ChaseCamera::TurnAfter(const Following& now, float heading) {
    constexpr float Level = 0.3f;  // a car that stands on its nose has no heading
    const Vec3 ahead = Flat(now.Target.Forward());
    if (Length(ahead) <= Level) return 0;
    const float share = DampedShare(turnDamping, now.Seconds);
    glance_ = now.IsNew ? 0 : glance_ * (1 - share);
    tilt_ *= 1 - share;
    return DeltaAngle(heading, HeadingOf(ahead)) * share;
}

float LeashCamera::TurnAfter(const Following& now, float heading) {
    constexpr float Pull = 0.3f;  // a taut leash leads whoever runs to the side in a circle, back to where he began
    const Vec3 leash = AngleAxis(heading, Up) * Forward * Length(Flat(offset)) + Flat(now.Step);
    return leash == Zero ? 0 : Pull * DeltaAngle(heading, HeadingOf(leash));
}

void CameraNoise::Jolt(float gain, float seconds) {
    if (gain < jolt_ * joltLeft_ / joltSeconds_) return;
    jolt_ = gain;
    joltSeconds_ = joltLeft_ = std::max(seconds, 1e-3f);
}

void CameraNoise::Shake(CameraPose& pose, float seconds) {
    constexpr float Frequency = 5;  // swings a second, at a gain of 1
    const float gain = amplitudeGain + jolt_ * joltLeft_ / joltSeconds_;
    joltLeft_ = std::max(0.0f, joltLeft_ - seconds);
    if (gain == 0) return;
    phase_ += seconds * Frequency * std::max(0.0f, frequencyGain);
    const auto swing = [&](uint32_t first) {
        const auto channel = [&](uint32_t number) { return Noise(phase_ + 0.37 * number, number); };
        return Vec3(channel(first), channel(first + 1), channel(first + 2)) * gain;
    };
    pose.Position += pose.Rotation * (shift * swing(0));
    pose.Rotation = pose.Rotation * FromEuler(turn * swing(3));
}

// Of a car or a train one sees much more from the side than from behind. It counts as an ellipse.
Vec3 VirtualCamera::SizeOfTarget(const Vec3& eye) const {
    if (!follow) return targetSize;
    const Vec3 ahead = NormalizedSafe(Flat(follow->Position() - eye));
    const auto along = [&](const Vec3& way) { return Length(Flat(targetSize) * (Conjugate(follow->Rotation()) * way)); };
    return {along(Cross(Up, ahead)), targetSize.y, along(ahead)};
}

// The director

VirtualCamera* CameraDirector::Choose() const {
    std::vector<VirtualCamera*> cameras = GetStage().FindAll<VirtualCamera>();
    std::erase_if(cameras, [](const VirtualCamera* camera) { return !camera->Enabled(); });
    const auto rank = [](const VirtualCamera* camera) { return std::pair(camera->priority, camera->switchedOn_); };
    return cameras.empty() ? nullptr : std::ranges::max(cameras, {}, rank);
}

void CameraDirector::OnLateFrame() {
    VirtualCamera* chosen = Choose();
    const Ref<VirtualCamera> before = std::exchange(live_, chosen);
    if (!chosen) {
        shown_.reset();
        blend_.reset();
        return;
    }
    if (before != live_ && shown_) blend_ = Blend{blend_ ? nullptr : before, *shown_};
    if (std::exchange(chosen->wantsCut_, false)) blend_.reset();

    const float seconds = GetStage().Time.Now().Delta;
    shown_ = Blended(chosen->Advance(seconds), seconds);
    Owner().SetPositionAndRotation(shown_->Position, shown_->Rotation);
    if (SceneCamera* camera = Owner().Get<SceneCamera>()) {
        camera->fieldOfView = shown_->FieldOfView;
        camera->leavesOut = chosen->leavesOut_;
        camera->player.Size = chosen->SizeOfTarget(shown_->Position);
        camera->seesPastHousesTo = chosen->seesPastHousesTo_;
        if (blend_ && blend_->Outgoing && !camera->seesPastHousesTo)
            camera->seesPastHousesTo = blend_->Outgoing->seesPastHousesTo_;
        OpenWalls(*camera, seconds);
    }
}

// Trunks and posts hide nobody, and lie on a layer of their own.
void CameraDirector::OpenWalls(SceneCamera& camera, float seconds) {
    constexpr float Opening = 0.5f;  // seconds
    const std::optional<PlayerInView> player = camera.Player();
    if (!player) return;
    const QueryFilter walls{.Layers = Layers::MaskOf("Default"), .Triggers = false, .WorldOf = camera.opensFor.Get()};
    const Vec3 chest = player->Chest(), way = camera.Owner().Position() - chest;
    const bool isHidden = std::ranges::any_of(CastRayAll(chest, way, Length(way), walls), [&](const Hit& hit) {
        return !camera.seesPastHousesTo || !IsOfHouses(*hit.Collider);
    });
    camera.player.Opening =
        Lerp(camera.player.Opening, isHidden ? PlayerInView::WidestOpening : 0, DampedShare(Opening, seconds));
}

CameraPose CameraDirector::Blended(const CameraPose& to, float seconds) {
    if (blend_ && (blend_->Seconds += seconds) >= blendSeconds) blend_.reset();
    if (!blend_) return to;
    if (blend_->Outgoing) blend_->From = blend_->Outgoing->Advance(seconds);
    const CameraPose& from = blend_->From;
    const float share = SmoothStep(blend_->Seconds / blendSeconds);
    return {Lerp(from.Position, to.Position, share), Slerp(from.Rotation, to.Rotation, share),
            Lerp(from.FieldOfView, to.FieldOfView, share)};
}

}  // namespace engine
