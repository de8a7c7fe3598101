#include "engine/render/lists/SightLine.h"

#include "engine/render/Furniture.h"

#include <algorithm>

namespace engine {

namespace {

constexpr float Nearby = 4;       // metres before the eye, where something fills the picture
constexpr float NearVehicle = 5;  // likewise the roof of a van
// Right before the eye, what is left of something thin would veil all of the picture.
constexpr float Gone = 1 + 1.0f / DrawnInstance::ThinnessSteps;

uint8_t PackThinness(float share) {
    const long steps = std::lround(share * DrawnInstance::ThinnessSteps);
    return static_cast<uint8_t>(steps * DrawnInstance::FirstThinnessBit);
}

const Meshes::Entry& Box() { return *Meshes::Find(MeshNamed("Box")); }

// The share of lines from the eye that a thing blocks. One with very many triangles counts by its shape for far away. That has
// no corners any more, so a bus, a lorry or whatever else is as high counts by its box.
float ShareBlocked(const PlacedMesh& thing, const Vec3& eye, std::span<const Vec3> lines) {
    constexpr size_t Most = 3 * 700;  // of the corners of triangles
    constexpr float Bus = 2.8f;       // metres
    const MeshBounds& bounds = thing.Mesh->Bounds;
    const bool isSimple = thing.Mesh->Shape.Triangles.size() <= Most, isBox = !isSimple && (!thing.Far || bounds.Size.y > Bus);
    const Meshes::Entry* outline = isSimple ? thing.Mesh : isBox ? &Box() : thing.Far;
    const Placement box = Placement::Of(bounds.Center, Identity, bounds.Size);
    const Placement toMesh = (isBox ? thing.Place.ToWorld(box) : thing.Place).Inverse();
    const Vec3 from = toMesh.ToWorld(eye);
    std::vector<Vec3> free;  // those that nothing has blocked yet
    for (const Vec3& line : lines) free.push_back(toMesh.Along(line));
    const Mesh& shape = outline->Shape;
    for (size_t i = 0; i + 2 < shape.Triangles.size() && !free.empty(); i += 3) {
        const auto corner = [&](size_t at) { return shape.Vertices[shape.Triangles[i + at]].Position; };
        const Vec3 a = corner(0), ab = corner(1) - a, ac = corner(2) - a, off = from - a;
        // After Moeller and Trumbore, from either side.
        const Vec3 normal = Cross(ab, ac), around = Cross(off, ab);
        const float height = Dot(off, normal);
        std::erase_if(free, [&](const Vec3& line) {
            const float fall = -Dot(line, normal);
            if (height * fall <= 0 || std::abs(height) > std::abs(fall)) return false;
            const float u = Dot(off, Cross(line, ac)) / fall, v = Dot(line, around) / fall;
            return u >= 0 && v >= 0 && u + v <= 1;
        });
    }
    return 1 - static_cast<float>(free.size()) / static_cast<float>(lines.size());
}

// A person, whose mesh spreads its arms, a trunk or a post.
PlacedMesh Upright(const Vec3& foot, float top, float width = 0.4f) {
    const float height = std::max(top - foot.y, width);
    return {Placement::Of(foot + Up * (height / 2), Identity, {width, height, width}), &Box()};
}

// The leaf of an open door. The eye may be beside it, where it fills the picture without hiding anybody.
bool IsBoard(const PlacedMesh& thing) {
    constexpr float Thin = 0.15f, High = 1.8f;  // metres
    const Placement& place = thing.Place;
    const Vec3 size = thing.Mesh->Bounds.Size * Vec3(Length(place.X), Length(place.Y), Length(place.Z));
    return std::min(size.x, size.z) < Thin && size.y > High;
}

// A lamp may reach over the street. Those of traffic lights are things of their own, and hang on posts.
bool IsOfPost(const Meshes::Entry& mesh, const Vec3& size) {
    constexpr float Slim = 0.6f;  // metres
    return mesh.IsLamp() || (std::min(size.x, size.z) < Slim && size.y > 2 * std::max(size.x, size.z));
}

}  // namespace

SightLine::SightLine(const Viewpoint& from, const PlayerInView& player, Earlier earlier)
    : player_(player),
      eye_(from.Eyes.Position),
      way_(player.Chest() - eye_),
      length_(Length(way_)),
      fires_(from.Fires),
      seesPastHouses_(from.SeesPastHousesTo.has_value()),
      earlier_(std::move(earlier)) {
    constexpr int Lines = 32, LinesOntoStreet = 80;  // a roof that fills a tenth of the picture has to be met by some
    constexpr float Ankles = 0.3f, Around = 0.2f;    // metres
    constexpr float AroundAim = 0.12f;               // of the picture's height
    const Vec3 right = NormalizedSafe(Cross(Up, way_)) * player.Size.x;
    const float height = 2 * from.Eyes.HalfHeightAt(1), nearby = std::min(Nearby, length_ * 0.8f);
    const float toPlayer = std::max(1 - (player.Size.z / 2 + Around) / std::max(length_, 1e-3f), 0.0f);
    // Roberts' sequence spreads them evenly, and no two above each other: so an edge that passes blocks one after the other.
    for (int i = 0; i < LinesOntoStreet; ++i) {
        const float across = glm::fract(0.7548777f * static_cast<float>(i)) - 0.5f;
        const float up = glm::fract(0.5698403f * static_cast<float>(i));
        const Vec3 into = from.Eyes.Rotation * Vec3(across * height * from.Eyes.Aspect, (up - 0.5f) * height, 1);
        if (nearby == Nearby) ontoStreet_.push_back(into * (length_ * 0.8f));
        else if (i < Lines) {
            toAim_.push_back(from.Eyes.Rotation * Vec3(Vec2(across, up - 0.5f) * (AroundAim * height), 1) *
                             (length_ * toPlayer));
        }
        if (i >= Lines) continue;
        toMiddle_.push_back(player.Feet + right * across + Up * Lerp(Ankles, player.Size.y, up) - eye_);
        toPlayer_.push_back(toMiddle_.back() * toPlayer);
        intoPicture_.push_back(into * nearby);
    }
}

// The line and a box in the axes of that.
struct SightLine::InBox {
    Vec3 Half, Eye, Way;
};
SightLine::InBox SightLine::Within(const PlacedMesh& body) const {
    const Placement& place = body.Place;
    const Vec3 scale(Length(place.X), Length(place.Y), Length(place.Z));
    const auto within = [&](const Vec3& way) {
        return Vec3(Dot(way, place.X), Dot(way, place.Y), Dot(way, place.Z)) / glm::max(scale, Vec3(1e-6f));
    };
    const MeshBounds& bounds = body.Mesh->Bounds;
    return {bounds.Size * scale / 2.0f, within(eye_ - place.ToWorld(bounds.Center)), within(way_)};
}

float SightLine::DistanceFromEye(const PlacedMesh& body) const {
    const InBox box = Within(body);
    return Length(glm::max(glm::abs(box.Eye) - box.Half, Vec3(0)));
}

// Flames rise from its bonnet or above its roof, and not beside it.
bool SightLine::Burns(const PlacedMesh& vehicle) const {
    constexpr float Above = 1.5f;  // metres
    const MeshBounds& bounds = vehicle.Mesh->Bounds;
    const Placement toVehicle = vehicle.Place.Inverse();
    return std::ranges::any_of(fires_, [&](const Vec3& fire) {
        const Vec3 off = glm::abs(toVehicle.ToWorld(fire) - bounds.Center) - bounds.Size / 2.0f;
        return off.x < 0 && off.z < 0 && off.y < Above;
    });
}

// Does the line get so near to the box of a thing? By slabs, after Kay and Kajiya.
bool SightLine::ComesNear(const PlacedMesh& body, float margin) const {
    const InBox box = Within(body);
    const Vec3 half = box.Half + margin;
    float enters = 0, leaves = 1;
    for (int axis = 0; axis < 3; ++axis) {
        const float way = std::abs(box.Way[axis]) < 1e-6f ? 1e-6f : box.Way[axis];
        const float one = (-half[axis] - box.Eye[axis]) / way, other = (half[axis] - box.Eye[axis]) / way;
        enters = std::max(enters, std::min(one, other));
        leaves = std::min(leaves, std::max(one, other));
    }
    return enters <= leaves;
}

SightLine::Range SightLine::ThinnessOfBody(const PlacedMesh& body, const Manner& manner) const {
    constexpr Vec2 OfPicture{0.08f, 0.25f}, OfStreet{0.05f, 0.15f};
    constexpr float ShareOfSway = 0.12f, Sway = 0.15f;  // metres
    const auto share = [&](const Vec2& edges, std::span<const Vec3> lines) {
        const float blocked = ShareBlocked(body, eye_, lines);
        return Range(glm::smoothstep(edges.x, edges.y, blocked),
                     glm::smoothstep(std::max(edges.x - ShareOfSway, 0.0f), edges.y - ShareOfSway, blocked));
    };
    const float off = DistanceFromEye(body);
    Range thinness(0);
    if (manner.IsEntered)
        thinness = Gone * (1.0f - glm::smoothstep(Vec2(manner.Near.x), Vec2(manner.Near.y), Vec2(off, off - Sway)));
    if (manner.IsBulky && off < Nearby) thinness = glm::max(thinness, share(OfPicture, intoPicture_));
    if (manner.IsVehicle && off < NearVehicle && !ontoStreet_.empty())
        thinness = glm::max(thinness, share(OfStreet, ontoStreet_));
    if (thinness.x < manner.Most && ComesNear(body, std::max(player_.Size.x, player_.Size.y) / 2))
        thinness = glm::max(thinness, manner.Most * share(manner.Hides, manner.ReachesOver ? toMiddle_ : toPlayer_));
    if (thinness.x < manner.Most && off < length_ && !toAim_.empty())
        thinness = glm::max(thinness, manner.Most * share(manner.Hides, toAim_));
    return thinness;
}

bool SightLine::IsHis(const Vec3& place) const {
    constexpr float Around = 0.2f;  // metres
    const Vec3 ahead = NormalizedSafe(Flat(way_)), off = Flat(place - player_.Feet);
    return std::abs(Dot(off, ahead)) < player_.Size.z / 2 + Around &&
           std::abs(Dot(off, Cross(Up, ahead))) < player_.Size.x / 2 + Around;
}

// An awning. What is smaller may hang on a post.
bool SightLine::HangsOverhead(const MeshBounds& bounds) const {
    constexpr float Lowest = 1.9f, Small = 1.5f;  // metres
    return bounds.Center.y - bounds.Size.y / 2 >= player_.Feet.y + Lowest && std::max(bounds.Size.x, bounds.Size.z) >= Small;
}

// On a house that is left out.
bool SightLine::HangsBetween(const MeshBounds& bounds) const {
    constexpr float Aside = 7, Before = 0.6f;  // metres
    if (!HangsOverhead(bounds)) return false;
    const Vec3 ahead = NormalizedSafe(Flat(way_)), off = Flat(bounds.Center - player_.Feet);
    return Dot(off, ahead) < Before && std::abs(Dot(off, Cross(Up, ahead))) < Aside;
}

SightLine::Range SightLine::ThinnessOf(const PlacedMesh& thing, const MeshBounds& bounds, bool isPerson) const {
    constexpr float LeastTree = 3, BeforeEye = 1.6f, Soft = 0.2f;  // metres
    constexpr float BeforePlayer = 0.75f;                          // of the way to him: his cover stays
    const Meshes::Entry& mesh = *thing.Mesh;
    const Vec3& foot = thing.Place.Position;
    const float top = bounds.Center.y + bounds.Size.y / 2;
    if (isPerson) {
        // A skin hangs on the hips: when these tilt, its foot swings to the side, but its middle stays.
        constexpr float Swaying = 0.65f;  // metres from side to side, for who shifts his weight
        const Vec3 below(bounds.Center.x, foot.y, bounds.Center.z);
        constexpr Manner OfPeople{.Most = 0.65f};  // one also wants to see who stands there
        return {ThinnessOfBody(Upright(below, top), OfPeople).x, ThinnessOfBody(Upright(below, top, Swaying), OfPeople).y};
    }
    constexpr Manner OfBurning{.Most = ThinnestVehicle, .Hides = {0.9f, 1}};
    if (mesh.Has(Surface::Wheel) && Burns(thing)) return ThinnessOfBody(thing, OfBurning);
    if (mesh.Has(Surface::Wheel)) return ThinnessOfBody(thing, {.Most = ThinnestVehicle, .IsBulky = true, .IsVehicle = true});
    if (mesh.Has(Surface::Leaves) && top > foot.y + LeastTree) {
        return glm::max(ThinnessOfBody(thing, {.IsBulky = true, .ReachesOver = true, .Hides = {0, 0.3f}}),
                        ThinnessOfBody(Upright(foot, top), {}));
    }
    if (seesPastHouses_ && HangsBetween(bounds)) return Range(Gone);
    if (IsOfPost(mesh, bounds.Size)) return ThinnessOfBody(Upright({foot.x, player_.Feet.y, foot.z}, top), {});
    // From behind the wall of a room its shelves would fill the picture.
    const float gone = std::min(BeforeEye, BeforePlayer * length_);
    const bool isFurniture = std::max(bounds.Size.x, bounds.Size.z) <= WidestFurniture;
    const bool hangs = HangsOverhead(bounds);
    return ThinnessOfBody(thing,
                          {.IsEntered = isFurniture || hangs, .Near = {gone, gone + Soft}, .IsBulky = hangs || IsBoard(thing)});
}

// Else a post would blink while one runs past it, and somebody who shifts his weight while one stands behind him.
uint8_t SightLine::ByAndBy(const PlacedMesh& thing, const Range& thinness, bool isTraveller) const {
    constexpr double Thinner = 0.12, Thicker = 0.3, Pause = 0.5;  // seconds
    constexpr float Traveller = 2, Other = 0.3f;  // metres that it may have moved. Posts and chairs stand in rows
    constexpr uint8_t Nothing = (DrawnInstance::ThinnessSteps + 1) * DrawnInstance::FirstThinnessBit;
    const uint8_t least = PackThinness(thinness.x), most = std::max(least, PackThinness(thinness.y));
    if (least == Nothing || earlier_.Seconds < 0 || earlier_.Seconds > Pause) return least;
    uint8_t before = 0;
    float nearest = isTraveller ? Traveller : Other;
    for (const auto& [other, thinness, object] : earlier_.Thinned) {
        const float off = other.Mesh == thing.Mesh ? Distance(other.Place.Position, thing.Place.Position) : INFINITY;
        if (off >= nearest) continue;
        nearest = off;
        before = thinness;
    }
    const uint8_t wanted = std::clamp(before, least, most);
    if (earlier_.Seconds == 0) return wanted;
    const double steps = earlier_.Seconds / (wanted > before ? Thinner : Thicker) * DrawnInstance::ThinnessSteps;
    const int change = static_cast<int>(std::ceil(steps)) * DrawnInstance::FirstThinnessBit;
    return static_cast<uint8_t>(std::clamp<int>(wanted, before - change, before + change));
}

SightLine::Cut SightLine::Of(const PlacedMesh& thing, bool isPerson) const {
    constexpr float Hat = 1.9f, Low = 0.8f, LargestTree = 20, LargestShed = 7;  // metres
    const Meshes::Entry& mesh = *thing.Mesh;
    const MeshBounds bounds = thing.Place.ToWorld(mesh.Bounds);
    const bool isTraveller = isPerson || mesh.Has(Surface::Wheel);
    const float top = bounds.Center.y + bounds.Size.y / 2 - player_.Feet.y;
    if (!isTraveller) {
        if (top < Hat && std::min(bounds.Size.y, top) < Low) return {};  // the ground, a table or a gun
        const float largest = mesh.Has(Surface::Leaves) ? LargestTree : LargestShed;
        if (mesh.Has(Surface::Wall) || std::max(bounds.Size.x, bounds.Size.z) > largest)
            return {.IsOpened = ComesNear(thing, WidestCut())};
    }
    const bool isFixed = !isTraveller && top > PlayerInView::Headroom;  // a tree or a post that he stands against
    if (!isFixed && IsHis(thing.Place.Position)) return {};
    const uint8_t style = ByAndBy(thing, ThinnessOf(thing, bounds, isPerson), isTraveller);
    return {.IsOpened = style > 0, .Style = style};
}

// Smoke and fire. Many puffs lie one behind the other, so little of each may stay. Sparks and the flash of a gun hide nobody.
float SightLine::ThinnessOfPuff(const Vec3& center, float radius) const {
    constexpr float Most = 0.95f, Small = 0.3f, Large = 0.6f, Around = 0.8f, Edge = 1.5f, Before = 0.5f;  // metres
    const float share = std::clamp(Dot(center - eye_, way_) / std::max(LengthSquared(way_), 1e-6f), 0.0f, 1.0f);
    const float off = Distance(center, eye_ + way_ * share) - radius;
    return Most * glm::smoothstep(Small, Large, radius) * (1 - glm::smoothstep(Around, Around + Edge, off)) *
           glm::smoothstep(0.0f, Before, length_ * (1 - share));
}

}  // namespace engine
