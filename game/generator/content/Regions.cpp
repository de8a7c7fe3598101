// Three parts of town, each with its houses, its colours and a block for each structure.
#include "game/generator/Regions.h"

#include "engine/physics/Colliders.h"
#include "engine/render/Rgb.h"
#include "game/generator/Block.h"
#include "game/generator/BuildingMarkers.h"
#include "game/generator/District.h"
#include "game/generator/Scatter.h"
#include "game/generator/StreetMeasures.h"
#include "game/generator/content/CityParts.h"
#include "game/generator/content/PathPoints.h"

#include <fmt/core.h>

namespace game {

namespace {

// Houses

struct Recipe {
    const char* Name;
    Vec2 Size;  // of the ground that it covers
    int Least, Most;
    std::vector<const char*> Bases, Middles, Tops;
    std::vector<Solid> Body{};  // none: a box around each base
};

// One can step on its floor.
std::vector<Solid> PavilionBody() {
    std::vector<Solid> body = RoundBody(4.4f, 0, 0.3f), roof = RoundBody(4.4f, 3.35f, 5);
    body.insert(body.end(), roof.begin(), roof.end());
    // Eight columns, 45 degrees apart, 4 m from the middle. With a half height of 1.6 around 1.8
    // each spans 0.2 to 3.4 m, and so ends inside the floor and the roof without a gap.
    for (float column = 0; column < 8; ++column)
        body.push_back({.Center = AngleAxis(45 * column, Up) * Vec3(4, 1.8f, 0), .Half = {0, 1.6f, 0}, .Radius = 0.13f});
    return body;
}

const Recipe TownHouse{"TownHouse",
                       {13, 12},
                       4,
                       7,
                       {"TownShopRed", "TownShopGreen", "TownShopBlue", "TownHome"},
                       {"TownStorey1", "TownStorey2", "TownStorey3"},
                       {"TownRoofRed", "TownRoofSlate", "TownRoofFlat"}};
// Its 26 m are twice the width of a small house, so that one of these can take the place of two
// neighbours in a row.
const Recipe TownWide{"TownWideHouse", {26, 12}, 5, 7, {"TownWideShop", "TownWideHome"}, {"TownWideStorey1", "TownWideStorey2"},
                      {"TownWideRoof"}};
const Recipe Office{
    "Office",      {13, 12}, 5, 8, {"OfficeLobby", "OfficeShop"}, {"OfficeStorey1", "OfficeStorey2", "OfficeStorey3"},
    {"OfficeRoof"}};
const Recipe Tower{
    "Tower", {22, 22}, 8, 15, {"TowerLobby"}, {"TowerStorey1", "TowerStorey2", "TowerStorey3"}, {"TowerRoof", "TowerRoofMast"}};
const Recipe Terrace{"TerraceHouse",
                     {13, 12},
                     3,
                     5,
                     {"TerraceHomeRed", "TerraceHomeGreen"},
                     {"TerraceStorey1", "TerraceStorey2"},
                     {"TerraceRoofRed", "TerraceRoofBrown"}};
const Recipe TerraceWide{"TerraceWideHouse", {26, 12}, 4, 5, {"TerraceWideHome"}, {"TerraceWideStorey1", "TerraceWideStorey2"},
                         {"TerraceWideRoof"}};
const Recipe Fountain{"FountainPlace", {8, 8}, 1, 2, {"Fountain"}, {}, {}, FountainBody()};
const Recipe Pavilion{"PavilionPlace", {9, 9}, 1, 2, {"Pavilion"}, {}, {}, PavilionBody()};
const Recipe Monument{"MonumentPlace", {6, 6}, 1, 2, {"Monument"}, {}, {}};

Ref<BuildingData> WriteRecipe(TemplateWriter& writer, const Recipe& recipe) {
    BuildingData& data = Assets::Create<BuildingData>(recipe.Name);
    data.minPieces = recipe.Least, data.maxPieces = recipe.Most;
    const auto write = [&](const std::vector<const char*>& meshes, std::vector<Ref<SceneObject>>& parts, bool isSolid) {
        for (const char* mesh : meshes) {
            SceneObject& root = writer.Start(mesh);
            MeshRenderer& look = root.Add<MeshRenderer>();
            look.mesh = mesh;
            // A body of its own goes on every part, whatever isSolid says; the recipes that have
            // one list only bases.
            if (!recipe.Body.empty()) {
                root.Add<SolidsCollider>().SetSolids(recipe.Body);
            } else if (isSolid) {
                // The mesh has to be set before, as the height comes from its bounds. The box is
                // raised by half of that, so a base 4 m high gets its centre at 2 m and stands on
                // the ground.
                const float height = look.Bounds().Size.y;
                BoxCollider& walls = root.Add<BoxCollider>();
                walls.SetCenter(Up * (height / 2));
                walls.SetSize({recipe.Size.x, height, recipe.Size.y});
            }
            // Counts from 1, as in TownShopRedCanopy1, and stops at the first number without a
            // mesh: after a gap in the numbers, later canopies are not found. They are only shown
            // and get no collider here.
            for (int i = 1;; ++i) {  // what hangs over the pavement
                const std::string canopy = fmt::format("{}Canopy{}", mesh, i);
                if (!Meshes::Has(MeshNamed(canopy))) break;
                writer.Show(root, canopy.c_str());
            }
            // Save destroys the root, so nothing may touch it or its components afterwards.
            parts.push_back(writer.Save(root, "Houses/"));
        }
    };
    write(recipe.Bases, data.baseParts, /*isSolid=*/true);
    write(recipe.Middles, data.middleParts, /*isSolid=*/false);
    write(recipe.Tops, data.topParts, /*isSolid=*/false);
    return writer.Save(data, "Houses/");
}

// Blocks. A block has four quarters of 26 m, whose middles lie 20 m from its own, and between them strips of 14 m: there a
// street runs, or something stands.

constexpr float Quarter = 20, HalfQuarter = 13, HouseWidth = 13, HouseDepth = 12, HalfStrip = 7;
constexpr float Front = Quarter + HalfQuarter;  // from the middle of the block to the pavement around it

// Builds one block template. The constructor lays what follows from the streets, a Fill function
// adds houses and greenery, and Save writes the result and destroys the objects, after which the
// references held here are dead and the Block must not be used.
class Block {
public:
    Block(TemplateWriter& writer, const StreetThings& things, const char* region, _block::BlockStructure structure)
        : writer_(writer),
          things_(things),
          root_(writer.Start(fmt::format("{}{}", region, static_cast<char>('A' + static_cast<int>(structure))))),
          block_(root_.Add<_block>()),
          ground_(writer.Show(root_, "CityPavement")) {
        // Has to come before the calls below: pavements and footpaths ask HasStreet, which reads
        // it.
        block_.block_structure = structure;
        AddPavements();
        PathPoints(writer, root_).AddAroundBlock([this](Side side) { return HasStreet(side); });
        constexpr float AtKerb = StreetMeasures::PointDistance - StreetMeasures::HalfWidth - 0.5f;
        for (const Side side : AllSides) {
            const Vec3 place = DirectionOf(side) * AtKerb + DirectionOf(Turned(side, 1)) * 25.0f;
            AddThing(things.Hydrant, {place.x, place.z}, side).Add<RandomSpawn>().Possibility = 0.7f;
        }
    }

    bool HasStreet(Side side) const { return block_.HasStreetTo(side); }
    // BLOCK_E is the one structure for which HasStreetTo denies every side.
    bool HasStreets() const { return block_.block_structure != _block::BlockStructure::BLOCK_E; }
    Ref<SceneObject> Save(int region) {
        writer_.Child(root_, "District").Add<District>().level = region;
        return writer_.Save(root_, "Blocks/");
    }

    // At the middle of its ground, looking at the street on that side.
    void AddHouse(Vec2 at, Side facing) { AddMarker<_building>("House", at, facing); }
    void AddLargeHouse(Vec2 at, Side facing) { AddMarker<_buildingLarge>("Large house", at, facing); }
    void AddPlace(Vec2 at) { AddMarker<_poi>("Place", at, Side::North); }

    void AddGround(const char* mesh, Vec2 middle, Vec2 size) {
        writer_.Show(root_, mesh, At(middle)).SetLocalScale({size.x, 1, size.y});
    }
    void AddHedge(Vec2 middle, Vec2 size) { writer_.AddHedge(root_, middle, size); }
    void AddTree(Vec2 at) {
        SpawnRandomObject& tree = writer_.Child(root_, "Tree", At(at)).Add<SpawnRandomObject>();
        tree.ObjectSelection = {things_.Linden, things_.Birch};
        tree.randomRotation = tree.randomScale = true;
    }
    SceneObject& AddThing(const Ref<SceneObject>& thing, Vec2 at, Side facing) {
        SceneObject& copy = root_.GetStage().Copy(*thing, &root_);
        copy.SetLocalPosition(At(at));
        copy.SetLocalRotation(AngleAxis(YawOf(facing), Up));
        return copy;
    }
    void AddBench(Vec2 at, Side facing) { AddThing(things_.Bench, at, facing); }
    void AddBin(Vec2 at) { AddThing(things_.LitterBin, at, Side::North); }

private:
    static Vec3 At(Vec2 point) { return {point.x, 0, point.y}; }
    // Relies on the sides being numbered in quarter turns: value 1 gives 90 degrees, value 3 gives
    // 270.
    static float YawOf(Side side) { return 90.0f * static_cast<float>(side); }
    template <typename Marker>
    void AddMarker(const char* name, Vec2 at, Side facing) {
        writer_.Child(root_, name, At(at), YawOf(facing)).template Add<Marker>();
    }

    // What streets leave of the ground, up to the kerb.
    void AddPavements() {
        // The road reaches beyond the kerb by half the width of a street, up to the border: only
        // that half of the street around it belongs to the block.
        constexpr float Border = StreetMeasures::PointDistance, Kerb = Border - StreetMeasures::HalfWidth;
        writer_.AddGround(root_, NavArea::Road, Vec2(-Border), Vec2(Border));
        const auto add = [&](Vec2 least, Vec2 most) { writer_.AddGround(root_, NavArea::Pedestrians, least, most); };
        constexpr float Half = StreetMeasures::HalfWidth;
        const bool north = HasStreet(Side::North), east = HasStreet(Side::East), south = HasStreet(Side::South),
                   west = HasStreet(Side::West);
        if (!HasStreets()) return add(Vec2(-Kerb), Vec2(Kerb));
        // With a street, the row north of the middle splits into two corners and leaves -Half to
        // Half free; without one it is a single rectangle. The strip between the rows is filled
        // below only on sides without a street, so the very middle stays road.
        if (north) add({-Kerb, Half}, {-Half, Kerb}), add(Vec2(Half), Vec2(Kerb));
        else add({-Kerb, Half}, Vec2(Kerb));
        if (south) add(Vec2(-Kerb), Vec2(-Half)), add({Half, -Kerb}, {Kerb, -Half});
        else add(Vec2(-Kerb), {Kerb, -Half});
        if (!east) add({Half, -Half}, {Kerb, Half});
        if (!west) add({-Kerb, -Half}, {-Half, Half});
    }

    // Initialised in the order of these declarations, not in that of the constructor's list: root_
    // needs writer_, and block_ and ground_ need root_. Keep that order when members are moved.
    TemplateWriter& writer_;
    const StreetThings& things_;
    SceneObject& root_;
    _block& block_;
    SceneObject& ground_;
};

// Clockwise seen from above, beginning in the north-west. The Fill functions pick quarters by
// index, 1 being north-east and 3 south-west, so the order matters.
const Vec2 Quarters[] = {{-Quarter, Quarter}, {Quarter, Quarter}, {Quarter, -Quarter}, {-Quarter, -Quarter}};

// Two rows of houses, back to back, or one long house on a side.
void AddRows(Block& block, Vec2 middle, bool hasLongHouse) {
    // 13 - 6 = 7: a house 12 m deep there reaches from 1 to 13 m, so its front lies on the edge of
    // the quarter and 2 m remain between the backs of the two rows.
    constexpr float Back = HalfQuarter - HouseDepth / 2;
    if (hasLongHouse) block.AddLargeHouse(middle + Vec2(0, Back), Side::North);
    for (const float x : {-HouseWidth / 2, HouseWidth / 2}) {
        if (!hasLongHouse) block.AddHouse(middle + Vec2(x, Back), Side::North);
        block.AddHouse(middle + Vec2(x, -Back), Side::South);
    }
}

void AddGarden(Block& block, Vec2 middle, Vec2 size) {
    block.AddGround("Lawn", middle, size);
    const Vec2 tree = size / 2.0f - 2.5f;
    block.AddTree(middle + tree);
    block.AddTree(middle - tree);
    // Small ground keeps two trees at opposite corners: 12 by 10 m is 120 and stops here, 24 by 10
    // is 240 and gets four.
    if (size.x * size.y < 150) return;
    block.AddTree(middle + Vec2(tree.x, -tree.y));
    block.AddTree(middle + Vec2(-tree.x, tree.y));
}

// A green with benches around a place for something special.
void AddGreen(Block& block, Vec2 middle) {
    constexpr float Path = 3;
    // (13 - 1.5) / 2 = 5.75 and 13 - 5.75 = 7.25: each lawn reaches from 1.5 to 13 m, which leaves
    // paths 3 m wide that cross in the middle.
    const float half = (HalfQuarter - Path / 2) / 2, out = HalfQuarter - half;
    for (const float x : {-out, out}) {
        for (const float z : {-out, out}) {
            block.AddGround("Lawn", middle + Vec2(x, z), Vec2(2 * half));
            block.AddTree(middle + Vec2(x, z) * 1.3f);
        }
    }
    block.AddGround("Gravel", middle, Vec2(13));
    block.AddPlace(middle);
    block.AddBench(middle + Vec2(5.6f, 3), Side::West);
    block.AddBench(middle + Vec2(-5.6f, -3), Side::East);
    block.AddBin(middle + Vec2(5.8f, -3));
}

// Closed rows of houses along the pavement; in a block without streets they stand around a court.
void FillOldTown(Block& block) {
    if (!block.HasStreets()) {
        constexpr float Row = Front - HouseDepth / 2;
        for (const float x : {-2.0f, -1.0f, 0.0f, 1.0f, 2.0f}) {
            block.AddHouse({x * HouseWidth, Row}, Side::North);
            if (x != 0) block.AddHouse({x * HouseWidth, -Row}, Side::South);  // the way into the court
            // The corners already belong to the rows north and south, which reach in to 21 m; the
            // three houses left for east and west end at 19.5 m.
            if (std::abs(x) == 2) continue;
            block.AddHouse({Row, x * HouseWidth}, Side::East);
            block.AddHouse({-Row, x * HouseWidth}, Side::West);
        }
        AddGreen(block, Vec2(0));
        return;
    }
    for (int i = 0; const Vec2 middle : Quarters) {
        // Quarter 1 lies at the corner between the streets to the north and the east, so it
        // becomes a green only where both exist.
        if (i == 1 && block.HasStreet(Side::North) && block.HasStreet(Side::East)) AddGreen(block, middle);
        else AddRows(block, middle, /*hasLongHouse=*/i == 3);
        ++i;
    }
    // A row goes on where no street cuts it.
    for (const Side side : {Side::North, Side::South}) {
        if (block.HasStreet(side)) continue;
        const float sign = side == Side::North ? 1.0f : -1.0f;
        // A house 13 m wide closes the strip of 14 m. The garden behind it reaches from 8 to 18 m,
        // clear of the back of the house at 21 m.
        block.AddHouse({0, sign * (Front - HouseDepth / 2)}, side);
        AddGarden(block, {0, sign * (HalfStrip + 6)}, {12, 10});
    }
    // West needs no such case: in an unturned block HasStreetTo gives A, B, C and D a street
    // there.
    if (!block.HasStreet(Side::East)) AddGarden(block, {Quarter, 0}, {24, 10});
}

// Towers and offices on paved ground, with trees between them.
void FillCentre(Block& block) {
    for (int i = 0; const Vec2 middle : Quarters) {
        // Quarters 0 and 2, opposite each other, get the large house; the other two get four small
        // ones each. The increment stands in the condition so that it happens on either branch.
        if (i++ % 2 == 0) block.AddLargeHouse(middle, middle.y > 0 ? Side::North : Side::South);
        else AddRows(block, middle, /*hasLongHouse=*/false);
    }
    for (const Side side : AllSides) {
        if (block.HasStreet(side)) continue;
        const Vec3 way = DirectionOf(side);
        // Swapping the parts gives a direction at right angles only because each side lies along
        // an axis: (1, 0) becomes (0, 1).
        const Vec2 out(way.x, way.z), across(way.z, way.x);
        // abs keeps the size positive for south and west. East gives 22 by 4 m, from 9 to 31 m,
        // under the trees at 12, 20 and 28.
        block.AddGround("Lawn", out * Quarter, Vec2(4) + glm::abs(out) * 18.0f);
        for (const float along : {12.0f, 20.0f, 28.0f}) block.AddTree(out * along);
        block.AddBench(out * 16.0f + across * 3.5f, Turned(side, 1));
        block.AddBin(out * 24.0f + across * 3.4f);
    }
    if (!block.HasStreets()) block.AddPlace(Vec2(0));
}

// Low houses with gardens behind hedges.
void FillGardens(Block& block) {
    constexpr float Back = HalfQuarter - HouseDepth / 2;
    for (int i = 0; const Vec2 middle : Quarters) {
        const float sign = middle.y > 0 ? 1.0f : -1.0f;
        const Side street = middle.y > 0 ? Side::North : Side::South;
        if (i++ == 2) block.AddLargeHouse(middle + Vec2(0, sign * Back), street);
        else
            for (const float x : {-HouseWidth / 2, HouseWidth / 2}) block.AddHouse(middle + Vec2(x, sign * Back), street);
        // Lies towards the middle of the block, from 0.5 to 12.5 m off the middle of the quarter,
        // while the houses end 1 m on the other side of it. The hedge closes it off from 12.25 to
        // 12.95 m, still inside the quarter's 13.
        AddGarden(block, middle - Vec2(0, sign * 6.5f), {25, 12});
        block.AddHedge(middle - Vec2(0, sign * 12.6f), {25, 0.7f});
    }
    for (const Side side : AllSides) {
        if (block.HasStreet(side)) continue;
        const Vec3 way = DirectionOf(side);
        const Vec2 out(way.x, way.z);
        AddGarden(block, out * Quarter, Vec2(10) + glm::abs(out) * 14.0f);
    }
    if (!block.HasStreets()) block.AddPlace(Vec2(0));
}

struct Region {
    const char* Name;
    const Recipe &Small, &Large, &Place;
    std::vector<Color> Colors;
    void (*Fill)(Block& block);
};

}  // namespace

// Writes each region from the bottom up: five blocks, then the three recipes and the colours, and
// last the RegionsData that refers to them all.
std::vector<Ref<RegionsData>> WriteRegions(TemplateWriter& writer, const StreetThings& things) {
    const Region regions[] = {
        {"OldTown",
         TownHouse,
         TownWide,
         Fountain,
         {Rgb(0xE6D5B0), Rgb(0xDDB87A), Rgb(0xC98B6B), Rgb(0xB9C3A4), Rgb(0xE8E2D6)},
         FillOldTown},
        {"Centre", Office, Tower, Monument, {Rgb(0xDCE0E2), Rgb(0xB8C9D6), Rgb(0xCCC9C1), Rgb(0x9FB0BC)}, FillCentre},
        {"Gardens", Terrace, TerraceWide, Pavilion, {Rgb(0xF0EADC), Rgb(0xB5634C), Rgb(0xC9D6DE), Rgb(0xE8D08C)}, FillGardens},
    };
    using enum _block::BlockStructure;
    std::vector<Ref<RegionsData>> written;
    for (const Region& region : regions) {
        RegionsData& data = Assets::Create<RegionsData>(region.Name);
        data.RegionName = region.Name;
        // Counts the regions written so far, so the number is also the index in the returned list:
        // 0, 1, 2. It has to be read before the push at the end.
        data.RegionNo = static_cast<int>(written.size());
        for (const _block::BlockStructure structure : {BLOCK_A, BLOCK_B, BLOCK_C, BLOCK_D, BLOCK_E}) {
            Block block(writer, things, region.Name, structure);
            region.Fill(block);
            data.Blocks.push_back(block.Save(data.RegionNo));
        }
        data.SmallBuildings = {WriteRecipe(writer, region.Small)};
        data.LargeBuildings = {WriteRecipe(writer, region.Large)};
        data.PointsOfInterest = {WriteRecipe(writer, region.Place)};
        ColorPallete& colors = Assets::Create<ColorPallete>(fmt::format("{}Colors", region.Name));
        colors.Colors = region.Colors;
        data.buildingColors = writer.Save(colors, "Regions/");
        written.push_back(writer.Save(data, "Regions/"));
    }
    return written;
}

}  // namespace game
