#include "engine/physics/WalkingCapsule.h"

#include "engine/physics/objects/StagePhysics.h"
#include "engine/scene/Describe.h"

#include <glm/geometric.hpp>

namespace engine {

using namespace physics;

namespace {

constexpr float Tiny = 1e-5f;  // m
constexpr int MostSlides = 5;
constexpr float Upright = 0.1f;  // the height of a wall's normal, at most

// What remains of a way that runs into surfaces: along the last one, or along the crease between two, or nothing.
Vec3 Deflected(const Vec3& way, std::span<const Vec3> normals) {
    const auto isFree = [&](const Vec3& other) {
        return std::ranges::all_of(normals, [&](const Vec3& normal) { return Dot(other, normal) > -1e-5f * Length(way); });
    };
    const Vec3& last = normals.back();
    if (const Vec3 along = way - last * Dot(way, last); isFree(along)) return along;
    for (const Vec3& earlier : normals.first(normals.size() - 1)) {
        const Vec3 crease = Normalized(Cross(earlier, last));
        if (const Vec3 along = crease * Dot(way, crease); crease != Zero && isFree(along)) return along;
    }
    return Zero;
}

// One move in the making: collide and slide. A copy can try another way.
class Walk {
public:
    Walk(const Space& space, const Probe& capsule, const Choice& obstacles, float stepHeight, float slopeLimit)
        : space_(&space),
          capsule_(capsule),
          obstacles_(obstacles),
          stepHeight_(std::max(0.0f, stepHeight)),
          leastUp_(std::cos(std::clamp(slopeLimit, 0.0f, 89.0f) * DegreesToRadians) - 1e-4f),
          bounds_(capsule.Shape.BoundsAt({Zero, capsule.Rotation})),
          radius_((bounds_.Max.x - bounds_.Min.x) / 2) {}

    const Exact& Position() const { return capsule_.Position; }
    bool IsGrounded() const { return isGrounded_; }
    std::span<const Strike> Touched() const { return touched_; }

    // Somebody has put it into something, or something has moved into it.
    void GetFree() {
        for (int i = 0; i < MostSlides; ++i) {
            const std::optional<Strike> deepest = space_->Deepest(capsule_, Clearance / 2, obstacles_);
            if (!deepest) return;
            capsule_.Position += Exact(deepest->Normal * (Clearance - deepest->Distance));
        }
    }

    void Go(const Vec3& way, bool wasGrounded) {
        const bool rises = way.y > 0;
        if (rises) Slide(Up * way.y, Steep::Guides);
        constexpr float Longest = 0.15f;  // metres: in a longer piece it would meet the next step but one, which is too high
        constexpr float Most = 50;        // whoever is flung farther in one move climbs no steps
        const float pieces = std::clamp(std::ceil(Length(Flat(way)) / Longest), 1.0f, Most);
        for (float piece = 0; piece < pieces; ++piece) GoAcross(Flat(way) / pieces, wasGrounded);
        if (rises) return;
        Slide(Up * way.y, Steep::Guides);
        if (!isGrounded_) FindGround(wasGrounded ? stepHeight_ + Clearance : Clearance);
    }

private:
    enum class Steep : uint8_t { IsWall, Guides };

    std::optional<Strike> Advance(const Vec3& way) {
        const float length = Length(way);
        if (length < Tiny) return std::nullopt;
        const std::optional<Strike> hit = space_->CastNearest({capsule_, way, length, AtStart::Slides}, obstacles_);
        capsule_.Position += Exact(way) * static_cast<double>(hit ? hit->Distance / length : 1);
        return hit;
    }

    // The round foot meets the edge of a step at a steep angle. What counts is the surface just behind the edge.
    bool IsFooting(const Strike& hit) const {
        if (hit.Normal.y >= leastUp_) return true;
        if (hit.Normal.y < 0.01f) return false;
        constexpr float Behind = 0.02f, Above = 0.05f;
        const Probe over{hit.Point + Exact(Up * Above - Normalized(Flat(hit.Normal)) * Behind)};
        const std::optional<Strike> top = space_->CastNearest({over, -Up, 2 * Above}, obstacles_);
        return top && top->Normal.y >= leastUp_;
    }

    // True when it met a wall.
    bool Slide(Vec3 way, Steep steep) {
        std::vector<Vec3> normals;
        bool metWall = false;
        for (int i = 0; i < MostSlides; ++i) {
            const float length = Length(way);
            const std::optional<Strike> hit = Advance(way);
            if (!hit) break;
            touched_.push_back(*hit);
            way *= 1 - hit->Distance / length;
            Vec3 normal = hit->Normal;
            if (steep == Steep::Guides) {
                // It stands on footing, and also where it is wedged between steep sides.
                normals.push_back(normal);
                const Vec3 further = Deflected(way, normals);
                if (way.y < 0 && (IsFooting(*hit) || (further == Zero && normal.y > 0))) isGrounded_ = true;
                way = isGrounded_ ? Zero : further;
            } else if (normal.y >= leastUp_ && normals.empty()) {
                way.y = -Dot(Flat(way), normal) / normal.y;  // up the slope, without being turned aside or slowed
                normals.push_back(normal);
            } else {
                if (normal.y < leastUp_) {
                    metWall = true;
                    if (Dot(Flat(normal), way) < 0) normal = Normalized(Flat(normal));
                }
                normals.push_back(normal);
                way = Deflected(way, normals);
            }
        }
        return metWall;
    }

    void GoAcross(const Vec3& way, bool wasGrounded) {
        const Walk start = *this;
        if (Climb(way) && wasGrounded) GoRound(start, way);
    }

    // True when something was in the way.
    bool Climb(const Vec3& way) {
        const Walk start = *this;
        if (!Slide(way, Steep::IsWall)) return false;
        StepOver(start, way);
        return true;
    }

    // A capsule that runs into a post or the end of a wall slides off it slowly, or not at all. So it steps aside when the way
    // beside that is free.
    void GoRound(const Walk& start, const Vec3& way) {
        constexpr float Held = 0.3f;  // share of the way
        const float length = Length(way);
        const Vec3 ahead = way / length, right = Cross(Up, ahead), went(Position() - start.Position());
        if (Dot(went, ahead) > Held * length) return;
        const Vec3 nearer = Dot(went, right) < 0 ? -right : right;
        for (const Vec3& side : {nearer, -nearer}) {
            if (!start.IsFreeBeside(side, ahead)) continue;
            Walk round = *this;
            round.capsule_ = start.capsule_;
            round.Climb(side * length);
            if (glm::dot(round.Position() - start.Position(), Exact(side)) > Dot(went, side)) *this = round;
            return;
        }
    }

    // No farther away than it is wide, up and down steps, but not over a deep edge.
    bool IsFreeBeside(const Vec3& side, const Vec3& ahead) const {
        constexpr float Past = 0.06f, Piece = 0.1f, Deepest = 1;  // m
        Walk beside = *this;
        for (const Vec3& way : {side, ahead}) {
            for (float left = radius_ + Past; left > 0; left -= Piece) {
                const Exact from = beside.Position();
                beside.Climb(way * std::min(left, Piece));
                if (glm::dot(beside.Position() - from, Exact(way)) < 0.7f * std::min(left, Piece)) return false;
            }
        }
        return beside.Advance(-Up * Deepest).has_value();
    }

    // Up, across and down again, unless that leads no further.
    void StepOver(const Walk& start, const Vec3& way) {
        Walk over = start;
        over.Rise(stepHeight_);
        const auto lifted = static_cast<float>(over.Position().y - start.Position().y);
        over.Slide(way, Steep::IsWall);
        if (!over.Land(lifted, start.GroundHeight() + stepHeight_ + 2 * Clearance)) return;
        const auto progress = [&](const Walk& walk) {
            return glm::dot(walk.Position() - start.Position(), Exact(Normalized(way)));
        };
        if (progress(over) > progress(*this) + Tiny) *this = over;
    }

    // Straight up. Where one wall stands on another, it may graze the lower edge of the upper one, which is no ceiling.
    void Rise(float height) {
        for (int i = 0; i < MostSlides; ++i) {
            const std::optional<Strike> hit = Advance(Up * height);
            if (!hit || hit->Normal.y <= -Upright) return;
            height -= hit->Distance;
            capsule_.Position += Exact(Flat(hit->Normal) * Clearance);
        }
    }

    // Straight down onto something. The wall beside it, which it may graze, is no ground.
    std::optional<Strike> Drop(float height) {
        std::optional<Strike> hit;
        for (int i = 0; i < MostSlides; ++i) {
            hit = Advance(-Up * height);
            if (!hit || hit->Normal.y >= Upright) break;
            height -= hit->Distance;
            capsule_.Position += Exact(Flat(hit->Normal) * Clearance);
        }
        return hit;
    }

    // Down onto something, or as far as it was lifted. It passes beside what is too high or too steep to stand on, such as a
    // wall or a rail along the steps. False when it gets stuck there.
    bool Land(float height, double highest) {
        const double bottom = Position().y - height;
        for (int i = 0; i < MostSlides; ++i) {
            const std::optional<Strike> hit = Drop(static_cast<float>(Position().y - bottom));
            if (!hit) return true;
            if (hit->Point.y <= highest && IsFooting(*hit)) {
                touched_.push_back(*hit);
                return true;
            }
            const float beside = Length(Flat(hit->Normal));  // of the radius
            Advance(Normalized(Flat(hit->Normal)) * (radius_ * (1 - beside) + Clearance));
        }
        return false;
    }

    double GroundHeight() const { return Position().y + bounds_.Min.y; }

    void FindGround(float within) {
        Walk down = *this;
        const std::optional<Strike> hit = down.Drop(within);
        if (!hit || !IsFooting(*hit)) return;
        capsule_ = down.capsule_;
        touched_.push_back(*hit);
        isGrounded_ = true;
    }

    const Space* space_;
    Probe capsule_;
    Choice obstacles_;
    float stepHeight_;
    float leastUp_;       // of the normal of ground that it can stand on
    SolidBounds bounds_;  // from its position
    float radius_;
    bool isGrounded_ = false;
    std::vector<Strike> touched_;
};

}  // namespace

COMPONENT(WalkingCapsule) {
    field.Base<CapsuleCollider>();
    field("StepHeight", &WalkingCapsule::stepHeight_).Range(0, 10).Unit("m");
    field("SlopeLimit", &WalkingCapsule::slopeLimit_).Range(0, 89).Unit("degrees");
}

void WalkingCapsule::Move(const Vec3& way) {
    if (!IsActiveAndEnabled() || Owner().IsTemplate() || !std::isfinite(LengthSquared(way))) return;
    StagePhysics& physics = StagePhysics::Current();
    physics.Settle();
    if (Vec3(exact_) != Owner().Position()) exact_ = Exact(Owner().Position());

    const uint32_t ownLayer = 1u << (Owner().Layer() & 31);
    const auto isInTheWay = [&](const Fixture& fixture) {
        const Collider& other = ColliderOf(fixture);
        const SceneObject& object = other.Owner();
        return &object != &Owner() && !object.IsBelow(Owner()) && !State().Placed.Ignores(fixture) &&
               (other.StopsWalkers() || !(other.PassingLayers() & ownLayer));
    };
    Walk walk(*physics.SpaceOf(&Owner()), {exact_, Shape(), Owner().Rotation()},
              {.Filter = {~0u, ~PassingLayers()}, .Triggers = false, .Accepts = isInTheWay}, stepHeight_, slopeLimit_);
    walk.GetFree();
    const Exact start = walk.Position();
    walk.Go(way, isGrounded_);

    exact_ = walk.Position();
    isGrounded_ = walk.IsGrounded();
    const float seconds = physics.SecondsPassing();
    velocity_ = seconds > 0 ? Vec3(exact_ - start) / seconds : Zero;
    touched_.clear();
    for (const Strike& strike : walk.Touched()) touched_.push_back(HitOf(strike));
    if (Vec3(exact_) != Owner().Position()) Owner().SetPosition(Vec3(exact_));
}

}  // namespace engine
