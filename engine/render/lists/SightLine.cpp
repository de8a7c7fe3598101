#include "engine/render/lists/SightLine.h"

#include "engine/render/Furniture.h"

#include <algorithm>

namespace engine {

namespace {

constexpr float Self = 0.3f;  // metres around the player: what stands there is he
// Right before the eye, what is left of something thin would veil all of the picture.
constexpr float Gone = 1 + 1.0f / DrawnInstance::ThinnessSteps;

Vec3 SizeOf(const Meshes::Entry& mesh, const Placement& place) {
    return mesh.Bounds.Size * Vec3(Length(place.X), Length(place.Y), Length(place.Z));
}

// The arm of a lamp reaches over the street.
bool IsPost(const Vec3& size) {
    constexpr float Slim = 0.6f, Arm = 3;  // metres
    return std::min(size.x, size.z) < Slim && std::max(size.x, size.z) < Arm;
}

uint8_t PackThinness(float share) {
    const long steps = std::lround(share * DrawnInstance::ThinnessSteps);
    return static_cast<uint8_t>(steps * DrawnInstance::FirstThinnessBit);
}

}  // namespace

SightLine::SightLine(const Viewpoint& from, const PlayerInView& player)
    : player_(player),
      eye_(from.Eyes.Position),
      way_(player.Chest() - eye_),
      length_(Length(way_)),
      seesPastHouses_(from.SeesPastHousesTo.has_value()) {}

float SightLine::WidestCut() const { return std::max(PlayerInView::RoofOpening.y, player_.Opening); }

// How deep the line gets into a box, in metres from its nearest side; below 0 it passes by. It is a cone with its tip at the
// eye, which reaches `width` to each side at the player. That depth rises to one summit along the line, which is found by a
// ternary search.
float SightLine::DepthIn(const Placement& place, const MeshBounds& bounds, float end, const Vec3& width) const {
    constexpr int Steps = 14;
    const Vec3 scale(Length(place.X), Length(place.Y), Length(place.Z)), half = bounds.Size * scale / 2.0f;
    const auto within = [&](const Vec3& way) {
        return Vec3(Dot(way, place.X), Dot(way, place.Y), Dot(way, place.Z)) / glm::max(scale, Vec3(1e-6f));
    };
    const Vec3 start = within(eye_ - place.ToWorld(bounds.Center)), way = within(way_);
    const auto depthAt = [&](float share) {
        const Vec3 room = half - glm::abs(start + way * share) + width * share;
        return std::min({room.x, room.y, room.z});
    };
    float low = 0, high = end;
    for (int i = 0; i < Steps; ++i) {
        const float one = Lerp(low, high, 1 / 3.0f), other = Lerp(low, high, 2 / 3.0f);
        if (depthAt(one) < depthAt(other)) low = one;
        else high = other;
    }
    return std::max({depthAt(0), depthAt(end), depthAt((low + high) / 2)});
}

// Who stands right before the eye, or hides the player's head and chest. Half of that one stays, since one also wants to see
// who is there. A neighbour may overlap him by a shoulder, and who sits in his car belongs to it.
float SightLine::ThinnessOfPerson(const Placement& place, const MeshBounds& bounds) const {
    constexpr float Touches = 1.05f, Near = 1.4f;  // metres: arms and legs reach out
    constexpr float Most = 0.65f, Seats = 1.6f;    // shares; a car is longer than wide
    const Vec3 feet = place.Position;
    if (Length(Flat(feet - player_.Feet)) < std::max(Self, Seats * player_.Width)) return 0;
    const float head = feet.y + bounds.Size.y * Length(place.Y), off = DistanceToUpright(feet, head);
    if (off < Touches) return Gone;
    const float covers = CoverByUpright(feet, head, {.Aside = {0.15f, 0.3f}, .Over = {-0.3f, 0}, .Before = {0.3f, 0.6f}});
    return std::max(1 - glm::smoothstep(Touches, Near, off), Most * covers);
}

float SightLine::DistanceToUpright(const Vec3& foot, float top) const {
    return Distance(eye_, Vec3(foot.x, std::clamp(eye_.y, foot.y, std::max(foot.y, top)), foot.z));
}

float SightLine::CoverByUpright(const Vec3& foot, float top, const Edges& edges) const {
    const auto share = [](const Vec2& edge, float at) { return glm::smoothstep(edge.x, edge.y, at); };
    const Vec3 flat = Flat(way_);
    const float along = std::clamp(Dot(Flat(foot - eye_), flat) / std::max(LengthSquared(flat), 1e-6f), 0.0f, 1.0f);
    const Vec3 passed = eye_ + way_ * along;
    return (1 - share(edges.Aside, Length(Flat(passed - foot)))) * (1 - share(edges.Over, passed.y - top)) *
           share(edges.Before, (1 - along) * Length(flat));
}

float SightLine::ThinnessOfCrown(const Vec3& foot) const {
    constexpr float Radius = 2.2f, Edge = 4, Touches = 4, Near = 7;  // metres
    const Vec3 crown = foot + Up * 4.7f;
    const float share = std::clamp(Dot(crown - eye_, way_) / LengthSquared(way_), 0.0f, 1.0f);
    const float off = Distance(crown, eye_ + way_ * share);
    const float near = 1 - glm::smoothstep(Touches, Near, Distance(crown, eye_));
    return std::max(Gone * near, 1 - glm::smoothstep(Radius, Edge, off));
}

// A lamp, a sign or a trunk, all of it: half a post would hang in the air.
float SightLine::ThinnessOfPost(const Vec3& foot, float top) const {
    constexpr float Touches = 0.9f, Near = 2;  // metres
    const float off = DistanceToUpright(foot, top);
    if (off < Touches) return Gone;
    const float covers = CoverByUpright(foot, top, {.Aside = {0.3f, 0.8f}, .Over = {0, 0.5f}, .Before = {0.3f, 0.8f}});
    return std::max(1 - glm::smoothstep(Touches, Near, off), covers);
}

// A van or a lorry that stops behind one's own car, where the camera is, or beside it. A car behind the player hides nobody.
float SightLine::ThinnessOfVehicle(const Placement& place, const MeshBounds& bounds) const {
    constexpr float Own = 0.8f, Near = 0.8f, Arm = 0.5f, HalfHeight = 0.6f, Deep = 0.35f;  // metres
    if (Length(Flat(place.Position - player_.Feet)) < Own) return 0;
    if (DepthIn(place, bounds, 0) > -Near) return Gone;
    const Vec3 width(player_.Width, std::min(player_.Width, HalfHeight), player_.Width);
    return glm::smoothstep(0.0f, Deep, DepthIn(place, bounds, 1 - std::min(Arm / length_, 1.0f), width));
}

// Smoke and fire. Many puffs lie one behind the other, so little of each may stay. Sparks and the flash of a gun hide nobody.
float SightLine::ThinnessOfPuff(const Vec3& center, float radius) const {
    constexpr float Most = 0.95f, Small = 0.3f, Large = 0.6f, Around = 0.8f, Edge = 1.5f, Before = 0.5f;  // metres
    const float share = std::clamp(Dot(center - eye_, way_) / std::max(LengthSquared(way_), 1e-6f), 0.0f, 1.0f);
    const float off = Distance(center, eye_ + way_ * share) - radius;
    return Most * glm::smoothstep(Small, Large, radius) * (1 - glm::smoothstep(Around, Around + Edge, off)) *
           glm::smoothstep(0.0f, Before, length_ * (1 - share));
}

// An awning on a house that is left out. What is smaller may hang on a post.
bool SightLine::HangsBetween(const MeshBounds& bounds) const {
    constexpr float Lowest = 1.9f, Small = 1.5f, Aside = 7, Before = 0.6f;  // metres
    if (bounds.Center.y - bounds.Size.y / 2 < player_.Feet.y + Lowest || std::max(bounds.Size.x, bounds.Size.z) < Small)
        return false;
    const Vec3 ahead = NormalizedSafe(Flat(way_)), off = Flat(bounds.Center - player_.Feet);
    return Dot(off, ahead) < Before && std::abs(Dot(off, Cross(Up, ahead))) < Aside;
}

std::optional<float> SightLine::ThinnessOfThing(const Placement& place, const Meshes::Entry& mesh) const {
    constexpr float LeastTree = 3, LargestShed = 7, Worn = 0.4f, Near = 0.8f, Deep = 0.2f;  // metres
    const MeshBounds bounds = place.ToWorld(mesh.Bounds);
    const float top = bounds.Center.y + bounds.Size.y / 2;
    const Vec3 &foot = place.Position, size = SizeOf(mesh, place);
    if (Distance(foot, player_.Feet) < Self) return 0;
    if (mesh.Has(Surface::Leaves) && top > foot.y + LeastTree)
        return std::max(ThinnessOfCrown(foot), ThinnessOfPost(foot, top));
    if (seesPastHouses_ && HangsBetween(bounds)) return Gone;
    const bool isHigh = top > player_.Feet.y + PlayerInView::Headroom;
    if (isHigh && IsPost(size)) return ThinnessOfPost(foot, top);
    // A machine or a crate at the player's back, which cameras look through. What he wears and holds is smaller, or nearer.
    const bool isFurniture = IsFurniture(size), isWorn = isFurniture && Length(Flat(bounds.Center - player_.Feet)) < Worn;
    if (isWorn || !(isFurniture || isHigh)) return 0;
    if (std::max(size.x, size.z) > LargestShed) return std::nullopt;
    if (DepthIn(place, mesh.Bounds, 0) > -Near) return Gone;
    return glm::smoothstep(0.0f, Deep, DepthIn(place, mesh.Bounds));
}

SightLine::Cut SightLine::Of(const Placement& place, const Meshes::Entry& mesh, bool isPerson, const WholeOfPart* whole) const {
    if (whole) {
        const Cut cut = Of(whole->Place, *whole->Mesh, /*isPerson=*/false);
        if (cut.IsOpened || whole->Mesh->Has(Surface::Wheel)) return cut;
    }
    std::optional<float> thinness;
    if (isPerson) thinness = ThinnessOfPerson(place, mesh.Bounds);
    else if (mesh.Has(Surface::Wheel)) thinness = ThinnessOfVehicle(place, mesh.Bounds);
    else if (!mesh.Has(Surface::Wall)) thinness = ThinnessOfThing(place, mesh);
    if (thinness) {
        const uint8_t style = PackThinness(*thinness);
        return {.IsOpened = style > 0, .Style = style};
    }
    return {.IsOpened = DepthIn(place, mesh.Bounds) > -WidestCut()};
}

}  // namespace engine
