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

// Does the way meet a triangle, from either side? After Moeller and Trumbore.
bool Meets(const Vec3& from, const Vec3& way, const Vec3& a, const Vec3& b, const Vec3& c) {
    const Vec3 ab = b - a, ac = c - a, across = Cross(way, ac);
    const float determinant = Dot(ab, across);
    if (std::abs(determinant) < 1e-9f) return false;
    const Vec3 off = from - a, up = Cross(off, ab);
    const float u = Dot(off, across) / determinant, v = Dot(way, up) / determinant, share = Dot(ac, up) / determinant;
    return u >= 0 && v >= 0 && u + v <= 1 && share >= 0 && share <= 1;
}

// The share of ways from the eye that a thing blocks.
float ShareBlocked(const PlacedMesh& thing, const Vec3& eye, std::span<const Vec3> ways) {
    constexpr size_t Most = 3 * 700;  // of the corners of triangles: what has more counts by its box
    const Meshes::Entry& outline = thing.Far ? *thing.Far : *thing.Mesh;
    const MeshBounds& bounds = outline.Bounds;
    const bool isBox = outline.Shape.Triangles.size() > Most;
    const Mesh& shape = isBox ? Meshes::Find(MeshNamed("Box"))->Shape : outline.Shape;
    const Placement box = Placement::Of(bounds.Center, Identity, bounds.Size);
    const Placement toMesh = (isBox ? thing.Place.ToWorld(box) : thing.Place).Inverse();
    const Vec3 from = toMesh.ToWorld(eye);
    const auto isBlocked = [&](const Vec3& way) {
        const Vec3 within = toMesh.Along(way);
        for (size_t i = 0; i + 2 < shape.Triangles.size(); i += 3) {
            const auto corner = [&](size_t at) { return shape.Vertices[shape.Triangles[i + at]].Position; };
            if (Meets(from, within, corner(0), corner(1), corner(2))) return true;
        }
        return false;
    };
    return static_cast<float>(std::ranges::count_if(ways, isBlocked)) / static_cast<float>(ways.size());
}

}  // namespace

SightLine::SightLine(const Viewpoint& from, const PlayerInView& player)
    : player_(player),
      eye_(from.Eyes.Position),
      way_(player.Chest() - eye_),
      length_(Length(way_)),
      seesPastHouses_(from.SeesPastHousesTo.has_value()) {
    constexpr float Ankles = 0.3f, Hat = 1.7f, Roof = 1.3f, Car = 0.6f, Before = 0.4f, Nearby = 4;  // metres
    constexpr int Rows = 7, Columns = 6;
    const Vec3 right = NormalizedSafe(Cross(Up, way_)) * player.Width;
    const float top = player.Width < Car ? Hat : Roof, height = from.Eyes.HalfHeightAt(1);
    const float toPlayer = std::max(1 - Before / std::max(length_, Before), 0.0f), nearby = std::min(Nearby, length_ * 0.8f);
    for (int i = 0; i < Rows * Columns; ++i) {
        const float across = static_cast<float>(i % Columns) / (Columns - 1) * 2 - 1;
        const float up = static_cast<float>(i / Columns) / (Rows - 1);
        toPlayer_.push_back((player.Feet + right * across + Up * Lerp(Ankles, top, up) - eye_) * toPlayer);
        intoPicture_.push_back(from.Eyes.Rotation *
                               (Vec3(across * height * from.Eyes.Aspect, (2 * up - 1) * height, 1) * nearby));
    }
}

// A bonnet or a box that hides no more than his shins stays.
float SightLine::ThinnessByCover(const PlacedMesh& thing) const {
    constexpr float Shins = 0.2f, Half = 0.55f;  // shares of the player
    const Vec3 width(player_.Width + Self, 1, player_.Width + Self);
    if (DepthIn(thing.Place, thing.Mesh->Bounds, 1, width) <= 0) return 0;
    return glm::smoothstep(Shins, Half, ShareBlocked(thing, eye_, toPlayer_));
}

float SightLine::ShareOfPictureNearby(const PlacedMesh& thing) const {
    const float reach = Length(intoPicture_.front());
    return DepthIn(thing.Place, thing.Mesh->Bounds, 0) > -reach ? ShareBlocked(thing, eye_, intoPicture_) : 0;
}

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
float SightLine::ThinnessOfVehicle(const PlacedMesh& thing) const {
    constexpr float Own = 0.8f, Near = 0.8f;  // metres
    if (Length(Flat(thing.Place.Position - player_.Feet)) < Own) return 0;
    if (DepthIn(thing.Place, thing.Mesh->Bounds, 0) > -Near) return Gone;
    return std::max(ThinnessByCover(thing), Gone * glm::smoothstep(0.08f, 0.25f, ShareOfPictureNearby(thing)));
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

std::optional<float> SightLine::ThinnessOfThing(const PlacedMesh& thing) const {
    constexpr float LeastTree = 3, LargestShed = 7, Worn = 0.4f, Low = 0.8f, Near = 0.8f, Hat = 1.8f, Hood = 0.4f;  // metres
    const Placement& place = thing.Place;
    const Meshes::Entry& mesh = *thing.Mesh;
    const MeshBounds bounds = place.ToWorld(mesh.Bounds);
    const float top = bounds.Center.y + bounds.Size.y / 2;
    const Vec3 &foot = place.Position, size = SizeOf(mesh, place);
    if (Distance(foot, player_.Feet) < Self) return 0;
    if (mesh.Has(Surface::Leaves) && top > foot.y + LeastTree)
        return std::max(ThinnessOfCrown(foot), ThinnessOfPost(foot, top));
    if (seesPastHouses_ && HangsBetween(bounds)) return Gone;
    // The lamps of a traffic light are things of their own. The lowest hangs at the height of a hat.
    if (mesh.IsLamp() && foot.y > player_.Feet.y + Hat) return ThinnessOfPost({foot.x, player_.Feet.y, foot.z}, top + Hood);
    const bool isHigh = top > player_.Feet.y + PlayerInView::Headroom;
    if (isHigh && IsPost(size)) return ThinnessOfPost(foot, top);
    // A machine or a crate at the player's back, which cameras look through. What he wears and holds is smaller, or nearer.
    const bool isWorn = IsFurniture(size) && Length(Flat(bounds.Center - player_.Feet)) < Worn;
    const bool isGround = top < player_.Feet.y + Low;
    if (isWorn || isGround || (size.y < Low && !isHigh)) return 0;
    if (std::max(size.x, size.z) > LargestShed) return std::nullopt;
    if (DepthIn(place, mesh.Bounds, 0) > -Near) return Gone;
    return ThinnessByCover(thing);
}

SightLine::Cut SightLine::Of(const PlacedMesh& thing, bool isPerson, const PlacedMesh* whole) const {
    const auto& [place, mesh, far] = thing;
    if (whole) {
        const Cut cut = Of(*whole, /*isPerson=*/false);
        if (cut.IsOpened || whole->Mesh->Has(Surface::Wheel)) return cut;
    }
    std::optional<float> thinness;
    if (isPerson) thinness = ThinnessOfPerson(place, mesh->Bounds);
    else if (mesh->Has(Surface::Wheel)) thinness = ThinnessOfVehicle(thing);
    else if (!mesh->Has(Surface::Wall)) thinness = ThinnessOfThing(thing);
    if (thinness) {
        const uint8_t style = PackThinness(*thinness);
        return {.IsOpened = style > 0, .Style = style};
    }
    return {.IsOpened = DepthIn(place, mesh->Bounds) > -WidestCut()};
}

}  // namespace engine
