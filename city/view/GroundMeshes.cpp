/*
 * Turns the flat ground of a layout into meshes, tile by tile. Floor, paint and rails are built
 * apart because they take different decal levels. MakeTile does the full version and
 * MakeSimpleTile a coarser one, and LookOf pairs the two as the look of a tile. MakeGround runs
 * this on the shared workers and takes looks over from the last layout where nothing that goes
 * into a tile has changed. MakeRoadMesh puts the same tiles to use for one object's roads: it
 * turns them into its space, cuts them to a rectangle and flattens them.
 */
#include "city/ground/CityGround.h"
#include "city/ground/FindAgain.h"
#include "city/road/RoadPicture.h"
#include "city/view/LayoutMeshes.h"
#include "engine/base/Workers.h"
#include "engine/scene/SceneObject.h"

namespace city {

namespace {

// Markings, ballast and the top of the kerb all lie at this height, just above the floor at 0.
constexpr float PaintHeight = 0.004f;
constexpr float WaterHeight = 0.12f;  // physics has the ground at 0 there, too: whoever is thrown over the wall floats

// The ground is one plane, and the kerb is only drawn: before it the asphalt slopes down into a gutter.
constexpr float GutterDepth = 0.08f;

// Only asphalt, pavement and yards take the street's colors, and a yard looks like pavement. Other
// kinds keep their general look.
AreaLook LookOf(AreaKind kind, const StreetColors& colors) {
    if (kind == AreaKind::Asphalt) return {colors.Asphalt, Surface::Asphalt};
    if (kind == AreaKind::Pavement || kind == AreaKind::Yard) return {colors.Pavement, Surface::Asphalt};
    return LookOf(kind);
}

// Refers to its face instead of copying it, so the rings it is made from must outlive it and must
// not move.
struct Kerb {
    const Ring& Face;
    Ring Gutter;  // its edge towards the road
    // The face's extent with a margin of 1, so that GuttersIn can pass over a whole kerb without
    // looking at its edges.
    Extent Bounds;
    size_t Tile = 0;  // that draws it

    // A kerb may run through several tiles, but exactly one draws it: the first whose grown bounds
    // touch the face's first corner. If none does, the search stops at the last tile, so the kerb
    // is still drawn. The face must have a corner.
    Kerb(const Ring& face, std::span<const GroundTile> tiles)
        : Face(face), Gutter(Shifted(face, Kerbstone::GutterWidth)), Bounds(ExtentOf(face).Grown(1)) {
        while (Tile + 1 < tiles.size() && !tiles[Tile].Bounds.Grown(1).Touches({face[0], face[0]})) ++Tile;
    }
};

// The strip between two rings with as many corners; `left` lies to the left of `right`.
void AddStrip(MeshBuilder& build, const Ring& left, float leftHeight, const Ring& right, float rightHeight) {
    // Corner i of one ring is joined to corner i of the other, so both must come from the same
    // ring, shifted or not. The same ring at two heights gives an upright wall.
    for (size_t i = 0; i < left.size(); ++i) {
        const Edge a = EdgeOf(left, i), b = EdgeOf(right, i);
        build.Quad(AtHeight(a.From, leftHeight), AtHeight(a.To, leftHeight), AtHeight(b.To, rightHeight),
                   AtHeight(b.From, rightHeight));
    }
}

void AddKerb(const Kerb& kerb, const StreetColors& colors, MeshBuilder& floor, MeshBuilder& paint) {
    // The gutter begins a little below the asphalt, so that rounding leaves no crack between them.
    constexpr float Overlap = 0.01f;
    // Slopes from just under the asphalt down to the full gutter depth at the foot of the kerb.
    floor.SetColor(colors.Gutter, Surface::Asphalt);
    AddStrip(floor, Shifted(kerb.Face, Kerbstone::GutterWidth + Overlap), -0.001f, kerb.Face, -GutterDepth);
    floor.SetColor(colors.Kerb);
    AddStrip(floor, kerb.Face, -GutterDepth, kerb.Face, PaintHeight);
    // The top goes into the paint, since it lies only 0.004 above the floor and needs the decal
    // level to show there.
    paint.SetColor(colors.Kerb);
    AddStrip(paint, kerb.Face, PaintHeight, Shifted(kerb.Face, -Kerbstone::Width), PaintHeight);
}

// Neighbouring pieces of a track overlap by this, or gaps would open where it bends.
constexpr float TrackOverlap = 0.12f;

// Lays one rectangle per piece of track, in world space. A track of fewer than two points gives
// nothing.
void AddBallast(const Track& track, MeshBuilder& paint) {
    paint.SetColor(Rgb(0x8C8378), Surface::Asphalt);
    for (size_t i = 1; i < track.size(); ++i) {
        paint.Floor(
            Footprint::Around({FromAbove(track[i - 1]), FromAbove(track[i])}, TrackWidth / 2).Grown(TrackOverlap).Corners(),
            PaintHeight);
    }
}

// Builds each piece in a space of its own, with z running along the track from 0 to the piece's
// length.
void AddRails(const Track& track, MeshBuilder& rails) {
    constexpr float SleeperStep = 0.75f, SleeperHeight = 0.05f, RailHeight = 0.14f;
    for (size_t i = 1; i < track.size(); ++i) {
        const Vec3 along = track[i] - track[i - 1];
        const float length = Length(along);
        // Without a length there is no direction to turn to, and no sleeper to place.
        if (length == 0) continue;
        rails.SetPlace(track[i - 1], LookRotation(along));
        rails.SetColor(Rgb(0x5A4636));
        // Rounded up, so that the sleepers stand evenly and at most a step apart. A piece of 4 m
        // gets ceil(5.33) = 6 of them, 0.67 m apart, the first 0.33 m from its start and the last
        // as far from its end. Half a gap at either end keeps the rhythm across joints.
        const float count = std::ceil(length / SleeperStep);
        for (float sleeper = 0.5f; sleeper < count; ++sleeper) {
            const float z = length * sleeper / count, x = RailGauge / 2 + 0.45f, half = 0.13f;
            rails.Quad({-x, SleeperHeight, z - half}, {-x, SleeperHeight, z + half}, {x, SleeperHeight, z + half},
                       {x, SleeperHeight, z - half});
        }
        rails.SetColor(Rgb(0xA9ADB2));
        for (const float side : {-0.5f, 0.5f})
            rails.Box({side * RailGauge, RailHeight / 2, length / 2}, {0.09f, RailHeight, length + TrackOverlap});
    }
    // Back to the origin, or whatever is built next would land at the last piece of track.
    rails.SetPlace(Zero);
}

// Each piece reaches a little beyond the kerb's face, so that no sliver of asphalt remains there.
std::vector<Ring> GuttersIn(const Extent& bounds, std::span<const Kerb> kerbs) {
    // Each edge of a kerb gives a four-cornered piece from the gutter's far edge to a tenth of its
    // width behind the face.
    constexpr float Beyond = 0.1f;  // of the gutter's width
    std::vector<Ring> pieces;
    for (const Kerb& kerb : kerbs) {
        if (!kerb.Bounds.Touches(bounds)) continue;
        for (size_t i = 0; i < kerb.Face.size(); ++i) {
            const Edge face = EdgeOf(kerb.Face, i), gutter = EdgeOf(kerb.Gutter, i);
            const Vec2 corners[] = {face.From + (face.From - gutter.From) * Beyond, face.To + (face.To - gutter.To) * Beyond,
                                    gutter.To, gutter.From};
            Extent extent;
            for (const Vec2 corner : corners) extent.Include(corner);
            // A piece that touches the bounds is kept whole, even where it sticks out. That does
            // no harm, as the pieces are only subtracted from a tile's asphalt or compared.
            if (extent.Touches(bounds)) pieces.emplace_back(std::begin(corners), std::end(corners));
        }
    }
    return pieces;
}

void AddFloor(MeshBuilder& floor, AreaKind kind, const Ring& outline, const StreetColors& colors) {
    const auto [color, surface] = LookOf(kind, colors);
    floor.SetColor(color, surface);
    // Water alone is raised; everything else lies at 0.
    floor.Floor(outline, kind == AreaKind::Water ? WaterHeight : 0);
}

// Those that are at least so wide.
void AddMarkings(const GroundTile& tile, float width, MeshBuilder& paint) {
    // The corners of all markings stand in one list, one marking after the other, so they must be
    // walked in the order of the markings.
    auto corner = tile.MarkingCorners.begin();
    for (const auto& [tint, corners] : tile.Markings) {
        const Ring outline(corner, corner + corners);
        // Has to come before the width test, or a marking that is skipped would leave its corners
        // to the next one.
        corner += corners;
        float around = 0;
        for (size_t i = 0; i < outline.size(); ++i) around += EdgeOf(outline, i).Length();
        // Twice the area over the length around is nearly the width of a long line, and a bit less
        // for a short one: 3 m by 0.3 m gives 1.8 / 6.6 = 0.27, so that line is left out when 0.3
        // is asked for.
        if (2 * AreaOf(outline) < width * around) continue;
        paint.SetColor(tint);
        paint.Floor(outline, PaintHeight);
    }
}

struct TileMeshes {
    Mesh Floor, Paint, Rails;
};

// Gets the kerbs of the whole layout, not just its own: a tile cuts out the gutters of all that
// reach into it, but draws only those whose Tile is its index.
TileMeshes MakeTile(const GroundTile& tile, size_t index, std::span<const Kerb> kerbs, const StreetColors& colors = {}) {
    MeshBuilder floor, paint, rails;
    std::vector<Ring> asphalt;
    for (const GroundArea& area : tile.Areas) {
        if (area.Kind == AreaKind::Asphalt) asphalt.push_back(area.Outline);
        else AddFloor(floor, area.Kind, area.Outline, colors);
    }
    if (!asphalt.empty()) {
        // The gutters lie lower than the asphalt, which would cover them if it were not cut away
        // there. The areas are united first, so the cut is made once for the whole tile.
        for (const Ring& piece : Region::Of(asphalt).Without(Region::Of(GuttersIn(tile.Bounds, kerbs))).Pieces())
            AddFloor(floor, AreaKind::Asphalt, piece, colors);
    }
    for (const Kerb& kerb : kerbs) {
        if (kerb.Tile == index) AddKerb(kerb, colors, floor, paint);
    }
    AddMarkings(tile, /*width=*/0, paint);
    for (const Track& track : tile.Tracks) {
        AddBallast(track, paint);
        AddRails(track, rails);
    }
    return {.Floor = floor.Take(), .Paint = paint.Take(/*decal=*/1), .Rails = rails.Take(/*decal=*/2)};
}

// Without kerbs and narrow lines.
std::pair<Mesh, Mesh> MakeSimpleTile(const GroundTile& tile) {
    // Asphalt stays uncut here, since no gutter is drawn into it. Rails and sleepers are missing
    // too; only their ballast remains.
    constexpr float Narrowest = 0.3f;
    MeshBuilder floor, paint;
    for (const GroundArea& area : tile.Areas) AddFloor(floor, area.Kind, area.Outline, {});
    AddMarkings(tile, Narrowest, paint);
    for (const Track& track : tile.Tracks) AddBallast(track, paint);
    return {floor.Take(), paint.Take(/*decal=*/1)};
}

TileLook LookOf(const GroundTile& tile, size_t index, std::span<const Kerb> kerbs) {
    constexpr float GutterError = 0.45f, LineError = 0.75f;  // so many metres the simple meshes are wrong by
    TileMeshes meshes = MakeTile(tile, index, kerbs);
    auto [floor, paint] = MakeSimpleTile(tile);
    TileLook look{.Floor = Scenery(std::move(meshes.Floor), std::move(floor), GutterError),
                  .Paint = Scenery(std::move(meshes.Paint), std::move(paint), LineError)};
    // Stays empty for a tile without tracks, so that no empty mesh is added to a view.
    if (!meshes.Rails.Triangles.empty()) look.Rails.emplace(std::move(meshes.Rails));
    return look;
}

// The kerbs refer to rings of the layout, so it must outlive them.
std::vector<Kerb> KerbsOf(const CityLayout& layout) {
    std::vector<Kerb> kerbs;
    for (const Ring& face : layout.Kerbs) kerbs.emplace_back(face, layout.Tiles);
    return kerbs;
}

// The kerbs that a tile draws, for comparing it with a tile of the last layout.
std::vector<Ring> FacesIn(size_t tile, std::span<const Kerb> kerbs) {
    std::vector<Ring> faces;
    for (const Kerb& kerb : kerbs)
        if (kerb.Tile == tile) faces.push_back(kerb.Face);
    return faces;
}

// Without what lies further that way than the distance. Cuts each triangle by itself (Sutherland-Hodgman).
Mesh CutOff(const Mesh& mesh, const Vec3& way, float distance) {
    // Triangles share no vertices afterwards. A cut leaves three or four corners of a triangle, or
    // none if it lies wholly beyond.
    Mesh rest;
    for (size_t triangle = 0; triangle < mesh.Triangles.size(); triangle += 3) {
        const auto first = static_cast<uint32_t>(rest.Vertices.size());
        for (size_t i = 0; i < 3; ++i) {
            const MeshVertex& from = mesh.Vertices[mesh.Triangles[triangle + i]];
            const MeshVertex& to = mesh.Vertices[mesh.Triangles[triangle + (i + 1) % 3]];
            const float beyond = Dot(from.Position, way) - distance, next = Dot(to.Position, way) - distance;
            // A corner right on the cut is kept, and the strict test below adds no second one
            // there. Where an edge crosses, with -1 before the cut and 3 beyond it, the new corner
            // lies at -1 / -4 = 0.25 of the way. Only its position is blended; the rest is copied
            // from the edge's start.
            if (beyond <= 0) rest.Vertices.push_back(from);
            if (beyond * next < 0)
                rest.Vertices.emplace_back(from).Position = Lerp(from.Position, to.Position, beyond / (beyond - next));
        }
        // A fan around the first corner: four corners make two triangles, fewer than three make
        // none.
        for (uint32_t corner = first + 2; corner < rest.Vertices.size(); ++corner)
            rest.Triangles.insert(rest.Triangles.end(), {first, corner - 1, corner});
    }
    return rest;
}

// What lies in a rectangle around the origin.
Mesh CutOut(Mesh mesh, Vec2 size) {
    // Each side lies half the size from the origin: a size of 20 by 12 cuts at 10 to the right and
    // left, and at 6 in front and behind.
    for (const Vec3& way : {Right, -Right, Forward, -Forward}) mesh = CutOff(mesh, way, std::abs(Dot(way, AtHeight(size))) / 2);
    return mesh;
}

}  // namespace

// The last looks must belong to the last layout's tiles, index by index. With no looks given, the
// last layout is not read and all tiles are made anew.
std::vector<TileLook> MakeGround(const CityLayout& layout, const CityLayout& last, std::span<const TileLook> lastLooks) {
    const std::vector<Kerb> kerbs = KerbsOf(layout), lastKerbs = lastLooks.empty() ? std::vector<Kerb>() : KerbsOf(last);
    std::vector<TileLook> looks(layout.Tiles.size());
    // Each job writes only its own element, which is why the vector has its full size beforehand.
    Workers::Shared().Run(static_cast<int>(looks.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        const GroundTile& tile = layout.Tiles[i];
        // Comparing the tiles is not enough, as kerbs are not part of them: the kerbs a tile draws
        // and the gutters cut out of it must be the same as well.
        const auto isSame = [&](size_t old) {
            return last.Tiles[old] == tile && FacesIn(old, lastKerbs) == FacesIn(i, kerbs) &&
                   GuttersIn(tile.Bounds, lastKerbs) == GuttersIn(tile.Bounds, kerbs);
        };
        const std::optional<size_t> known = FindAgain(i, lastLooks.size(), isSame);
        looks[i] = known ? lastLooks[*known] : LookOf(tile, i, kerbs);
    });
    return looks;
}

Mesh MakeRailsOnHills(const Track& track, const CityLayout& layout) {
    constexpr float Step = 1.5f;
    Track pieces;
    for (size_t i = 1; i < track.size(); ++i) {
        // At least one piece, so that two equal points don't lead to a division by zero. A stretch
        // of 4 m becomes ceil(2.67) = 3 pieces of 1.33 m, short enough to follow the ground.
        const float count = std::max(1.0f, std::ceil(Distance(track[i - 1], track[i]) / Step));
        // Only the first stretch adds its start; for the others it is the end of the one before.
        for (float piece = i > 1 ? 1 : 0; piece <= count; ++piece) {
            Vec3& place = pieces.emplace_back(Lerp(track[i - 1], track[i], piece / count));
            const Vec2 at = FromAbove(place);
            // On a bridge the track keeps its own height instead of dropping to the ground below.
            if (!layout.HasBridgeAt(at)) place.y = layout.HeightAt(at);
        }
    }
    MeshBuilder rails;
    AddRails(pieces, rails);
    return rails.Take(/*decal=*/2);
}

Mesh MakeShoreMesh(const CityLayout& layout) {
    constexpr float Slant = 0.05f;
    MeshBuilder build;
    build.SetColor(Rgb(0xB4AC9B), Surface::Asphalt);
    for (const Ring& water : layout.Shore) {
        if (!water.empty()) build.SetPlace(Up * layout.HeightAt(water.front()));  // it is level all around
        // Three strips make the wall: its flat top, the side towards the land, and the side
        // towards the water, which ends at the water's surface. Both sides lean out by the slant
        // towards their foot.
        const Ring land = Shifted(water, ShoreWall::Width);
        AddStrip(build, land, ShoreWall::Height, water, ShoreWall::Height);
        AddStrip(build, Shifted(land, Slant), 0, land, ShoreWall::Height);
        AddStrip(build, water, ShoreWall::Height, Shifted(water, -Slant), WaterHeight);
    }
    return build.Take();
}

Mesh MakeRoadMesh(SceneObject& roads, Vec2 size, const StreetColors& colors) {
    SceneObject* const roots[] = {&roads};
    const CityGround ground = CityGround::Of(roots);
    const std::vector<GroundTile> tiles = ground.Tiles();
    const std::vector<Ring> faces = ground.Asphalt.Rings();
    std::vector<Kerb> kerbs;
    // The rings are complete by now and stay in place, as the kerbs refer to them.
    for (const Ring& face : faces) kerbs.emplace_back(face, tiles);

    // A point p of the world becomes toOwn * p + origin, which is its offset from the object,
    // turned back. The object's scale plays no part.
    const Quat toOwn = Conjugate(roads.Rotation());
    const Vec3 origin = toOwn * -roads.Position();
    MeshBuilder floor, paint, rails;
    for (size_t i = 0; i < tiles.size(); ++i) {
        const TileMeshes meshes = MakeTile(tiles[i], i, kerbs, colors);
        floor.Copy(meshes.Floor, origin, toOwn, 1);
        paint.Copy(meshes.Paint, origin, toOwn, 1);
        rails.Copy(meshes.Rails, origin, toOwn, 1);
    }
    // The paint reaches a little further: a line at the end of the road, where cars stop, lies half beyond it.
    constexpr float HalfLine = 0.2f;
    MeshBuilder all;
    // The cut comes after the move, because the rectangle is aligned with the object and not with
    // the world. Once all lies at one height, only the order of the triangles tells the layers
    // apart: floor, then paint, then rails.
    all.Copy(CutOut(floor.Take(), size), Zero, Identity, 1);
    all.Copy(CutOut(paint.Take(), size + 2 * HalfLine), Zero, Identity, 1);
    all.Copy(CutOut(rails.Take(), size), Zero, Identity, 1);
    // From high above, no depth buffer tells paint from asphalt, or a gutter from the grass below it.
    Mesh road = all.Take(/*decal=*/1);
    // The world's height 0 lies at origin.y in the object's space, as long as it is turned only
    // about the vertical axis.
    for (MeshVertex& vertex : road.Vertices) vertex.Position.y = origin.y + PaintHeight;
    return road;
}

}  // namespace city
