#include "city/ground/Region.h"
#include "city/road/RoadPicture.h"
#include "city/view/LayoutMeshes.h"
#include "engine/base/Workers.h"

namespace city {

namespace {

constexpr Color AsphaltColor = Rgb(0x5F646B), GutterColor = Rgb(0x55595F), KerbColor = Rgb(0xB9B4A8);
constexpr float PaintHeight = 0.004f;

// The ground is one plane, and the kerb is only drawn: before it the asphalt slopes down into a gutter.
constexpr float GutterWidth = 0.2f, GutterDepth = 0.08f, KerbstoneWidth = 0.25f;

std::pair<Color, Surface> LookOf(AreaKind kind) {
    switch (kind) {
        case AreaKind::Asphalt:
            return {AsphaltColor, Surface::Asphalt};
        case AreaKind::Pavement:
        case AreaKind::Yard:
            return {Rgb(0xA8A298), Surface::Asphalt};
        case AreaKind::ParkPath:
            return {Rgb(0xC9BC9C), Surface::Asphalt};
        case AreaKind::Lawn:
            return {Rgb(0x6F8F4A), Surface::Grass};
        case AreaKind::Country:
            break;
    }
    return {Rgb(0x6E8B4E), Surface::Grass};
}

struct Kerb {
    const Ring& Face;
    Ring Gutter;  // its edge towards the road
    Extent Bounds;
    size_t Tile = 0;  // that draws it

    Kerb(const Ring& face, std::span<const GroundTile> tiles)
        : Face(face), Gutter(Shifted(face, GutterWidth)), Bounds(ExtentOf(face).Grown(1)) {
        while (Tile + 1 < tiles.size() && !tiles[Tile].Bounds.Grown(1).Touches({face[0], face[0]})) ++Tile;
    }
};

// The strip between two rings with as many corners; `left` lies to the left of `right`.
void AddStrip(MeshBuilder& build, const Ring& left, float leftHeight, const Ring& right, float rightHeight) {
    for (size_t i = 0; i < left.size(); ++i) {
        const Edge a = EdgeOf(left, i), b = EdgeOf(right, i);
        build.Quad(AtHeight(a.From, leftHeight), AtHeight(a.To, leftHeight), AtHeight(b.To, rightHeight),
                   AtHeight(b.From, rightHeight));
    }
}

void AddKerb(const Kerb& kerb, MeshBuilder& floor, MeshBuilder& paint) {
    // The gutter begins a little below the asphalt, so that rounding leaves no crack between them.
    constexpr float Overlap = 0.01f;
    floor.SetColor(GutterColor, Surface::Asphalt);
    AddStrip(floor, Shifted(kerb.Face, GutterWidth + Overlap), -0.001f, kerb.Face, -GutterDepth);
    floor.SetColor(KerbColor);
    AddStrip(floor, kerb.Face, -GutterDepth, kerb.Face, PaintHeight);
    paint.SetColor(KerbColor);
    AddStrip(paint, kerb.Face, PaintHeight, Shifted(kerb.Face, -KerbstoneWidth), PaintHeight);
}

void AddTrack(const Track& track, MeshBuilder& floor, MeshBuilder& paint) {
    constexpr float SleeperStep = 0.75f, SleeperHeight = 0.05f, RailHeight = 0.14f, Overlap = 0.12f;
    for (size_t i = 1; i < track.size(); ++i) {
        const Edge edge{track[i - 1], track[i]};
        const float length = edge.Length();
        paint.SetColor(Rgb(0x8C8378), Surface::Asphalt);
        paint.Floor(Footprint::Around(edge, TrackWidth / 2).Grown(Overlap).Corners(), PaintHeight);

        floor.SetPlace(AtHeight(edge.From), LookRotation(AtHeight(edge.Direction())));
        floor.SetColor(Rgb(0x5A4636));
        const float count = std::ceil(length / SleeperStep);
        for (float sleeper = 0.5f; sleeper < count; ++sleeper) {
            const float z = length * sleeper / count, x = RailGauge / 2 + 0.45f, half = 0.13f;
            floor.Quad({-x, SleeperHeight, z - half}, {-x, SleeperHeight, z + half}, {x, SleeperHeight, z + half},
                       {x, SleeperHeight, z - half});
        }
        floor.SetColor(Rgb(0xA9ADB2));
        for (const float side : {-0.5f, 0.5f})
            floor.Box({side * RailGauge, RailHeight / 2, length / 2}, {0.09f, RailHeight, length + Overlap});
    }
    floor.SetPlace(Zero);
}

// Each piece reaches a little beyond the kerb's face, so that no sliver of asphalt remains there.
Region GuttersIn(const Extent& bounds, std::span<const Kerb> kerbs) {
    constexpr float Beyond = 0.1f;  // of the gutter's width
    std::vector<Ring> pieces;
    for (const Kerb& kerb : kerbs) {
        if (!kerb.Bounds.Touches(bounds)) continue;
        for (size_t i = 0; i < kerb.Face.size(); ++i) {
            const Edge face = EdgeOf(kerb.Face, i), gutter = EdgeOf(kerb.Gutter, i);
            Ring piece{face.From + (face.From - gutter.From) * Beyond, face.To + (face.To - gutter.To) * Beyond, gutter.To,
                       gutter.From};
            if (ExtentOf(piece).Touches(bounds)) pieces.push_back(std::move(piece));
        }
    }
    return Region::Of(pieces);
}

TileMeshes MakeTile(const GroundTile& tile, size_t index, std::span<const Kerb> kerbs) {
    MeshBuilder floor, paint;
    std::vector<Ring> asphalt;
    const auto addFloor = [&](AreaKind kind, const Ring& outline) {
        const auto [color, surface] = LookOf(kind);
        floor.SetColor(color, surface);
        floor.Floor(outline, 0);
    };
    for (const GroundArea& area : tile.Areas) {
        if (area.Kind == AreaKind::Asphalt) asphalt.push_back(area.Outline);
        else addFloor(area.Kind, area.Outline);
    }
    if (!asphalt.empty()) {
        for (const Ring& piece : Region::Of(asphalt).Without(GuttersIn(tile.Bounds, kerbs)).Pieces())
            addFloor(AreaKind::Asphalt, piece);
    }
    for (const Kerb& kerb : kerbs) {
        if (kerb.Tile == index) AddKerb(kerb, floor, paint);
    }
    for (const Marking& marking : tile.Markings) {
        paint.SetColor(marking.Tint);
        paint.Floor(marking.Outline, PaintHeight);
    }
    for (const Track& track : tile.Tracks) AddTrack(track, floor, paint);
    return {floor.Take(), paint.Take(/*decal=*/1)};
}

}  // namespace

std::vector<TileMeshes> MakeGroundMeshes(const CityLayout& layout) {
    std::vector<Kerb> kerbs;
    for (const Ring& face : layout.Kerbs) kerbs.emplace_back(face, layout.Tiles);
    std::vector<TileMeshes> meshes(layout.Tiles.size());
    Workers::Shared().Run(static_cast<int>(meshes.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        meshes[i] = MakeTile(layout.Tiles[i], i, kerbs);
    });
    return meshes;
}

}  // namespace city
