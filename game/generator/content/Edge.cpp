#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/render/Rgb.h"
#include "game/generator/CityEdge.h"
#include "game/generator/Pick.h"
#include "game/generator/content/CityParts.h"

namespace game {

namespace {

using E = CityEdge;

// Higher than what one sees of it: nobody climbs over.
void AddBarrier(SceneObject& object, Vec2 from, Vec2 to) {
    constexpr float Height = 6;
    const Vec2 middle = (from + to) / 2.0f, size = glm::abs(to - from) + E::WallThickness;
    BoxCollider& barrier = object.Add<BoxCollider>();
    barrier.SetCenter({middle.x, Height / 2, middle.y});
    barrier.SetSize({size.x, Height, size.y});
}

class EdgeWriter {
public:
    EdgeWriter(TemplateWriter& writer, const StreetThings& things) : writer_(writer), things_(things) {}

    // Its root has the wall, which the generator switches off in an open city. The path leads along it.
    Ref<SceneObject> WriteWall(const char* name, const char* ground, const char* wall, const std::vector<Vec2>& path) {
        SceneObject& root = writer_.Start(name);
        root.Add<MeshRenderer>().mesh = wall;
        for (size_t i = 1; i < path.size(); ++i) AddBarrier(root, path[i - 1], path[i]);
        writer_.Show(root, ground);
        AddWood(root, {-E::Wall - 6, path.front().y}, {-E::Wall - 90, path.back().y});
        return writer_.Save(root, "Edge/");
    }

    Ref<SceneObject> WriteRiver(const char* name, const char* mesh, float end) {
        SceneObject& root = writer_.Start(name);
        root.Add<MeshRenderer>().mesh = mesh;
        AddRiverRails(root, -E::HalfBlock, end);
        if (end > E::HalfBlock || end < E::HalfBlock)
            AddBarrier(root, {-E::HalfBlock - E::HalfGap, end}, {E::HalfBlock + E::HalfGap, end});
        for (const float side : {-1.0f, 1.0f}) {
            for (float z = -30; z < std::min(end, E::HalfBlock) - 3; z += 15) Plant(root, things_.Linden, {side * 28.5f, z});
        }
        return writer_.Save(root, "Edge/");
    }

    Ref<SceneObject> WriteBeach(const char* name, const char* mesh, float half, bool hasPier = false) {
        constexpr float Line = -E::Shore - 1.5f;  // where the water gets deep
        SceneObject& root = writer_.Start(name);
        root.Add<MeshRenderer>().mesh = mesh;
        if (hasPier) {
            writer_.Show(root, "PierDeck");
            AddBarrier(root, {Line, -half}, {Line, -E::HalfPier});
            AddBarrier(root, {Line, E::HalfPier}, {Line, half});
            for (const float side : {-E::HalfPier, E::HalfPier}) AddBarrier(root, {Line, side}, {-E::PierEnd, side});
            AddBarrier(root, {-E::PierEnd, -E::HalfPier}, {-E::PierEnd, E::HalfPier});
        } else {
            AddBarrier(root, {Line, -half}, {Line, half});
        }
        for (float z = -half + 6; half > E::HalfGap && z < half; z += 12) {
            if (std::abs(z) < E::HalfPier + 2) continue;
            writer_.Show(root, "Parasol", {-20 - std::fmod(std::abs(z) * 7, 9.0f), 0, z});
        }
        return writer_.Save(root, "Edge/");
    }

    Ref<SceneObject> WriteBeachEnd() {
        SceneObject& root = writer_.Start("BeachEdgeEnd");
        root.Add<MeshRenderer>().mesh = "BeachMole";
        AddBarrier(root, {-E::Wall, E::HalfGap}, {-E::Shore - 4, E::HalfGap});
        return writer_.Save(root, "Edge/");
    }

private:
    void Plant(SceneObject& root, const Ref<SceneObject>& tree, Vec2 at) {
        SceneObject& copy = root.GetStage().Copy(*tree, &root);
        copy.SetLocalPosition({at.x, 0, at.y});
        copy.SetLocalRotation(AngleAxis(static_cast<float>(random_.NextInt(0, 360)), Up));
    }
    // Where nobody comes, trees need no colliders.
    void AddWood(SceneObject& root, Vec2 near, Vec2 far) {
        const int count = static_cast<int>(std::abs(far.y - near.y) / 9);
        for (int i = 0; i < count; ++i) {
            const Vec3 place(random_.NextFloat(far.x, near.x), 0, random_.NextFloat(near.y, far.y));
            const char* const tree = random_.NextInt(0, 3) == 0 ? "Linden" : "Fir";
            writer_.Show(root, tree, place, static_cast<float>(random_.NextInt(0, 360)))
                .SetLocalScale(Vec3(random_.NextFloat(1.1f, 1.7f)));
        }
    }

    TemplateWriter& writer_;
    const StreetThings& things_;
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
};

// Around the end of a column that is shifted by half a block.
std::vector<Vec2> StepPath(bool reachesOut) {
    const float shift = reachesOut ? E::HalfBlock : -E::HalfBlock, edge = E::HalfBlock + E::HalfGap;
    const float side = E::HalfBlock + (reachesOut ? E::Wall : -E::Wall), neighbours = shift - E::Wall;
    return {{neighbours, -edge}, {neighbours, -side}, {-E::Wall, -side},
            {-E::Wall, side},    {neighbours, side},  {neighbours, edge}};
}

}  // namespace

void AddRiverRails(SceneObject& root, float from, float to) {
    for (const float side : {-1.0f, 1.0f})
        AddBarrier(root, {side * (E::HalfRiver + 0.2f), from}, {side * (E::HalfRiver + 0.2f), to});
}

CityGen::CityPerimeterPrefabs WriteEdge(TemplateWriter& writer, const StreetThings& things) {
    EdgeWriter edge(writer, things);
    const auto straight = [](float half) { return std::vector<Vec2>{{-E::Wall, -half}, {-E::Wall, half}}; };
    CityGen::CityPerimeterPrefabs pieces;
    pieces.prefabEdge = edge.WriteWall("Edge", "CityEdgeGround", "CityEdgeWall", straight(E::HalfEdge));
    pieces.prefabEdgeGap = {edge.WriteWall("EdgeGap", "CityGapGround", "CityGapWall", straight(E::HalfGap)),
                            edge.WriteWall("EdgeGate", "CityGapGround", "CityGapGate", straight(E::HalfGap))};
    pieces.prefabCorner = edge.WriteWall("Corner", "CityCornerGround", "CityCornerWall",
                                         {{-E::Wall, E::HalfGap}, {-E::Wall, -E::Wall}, {E::HalfGap, -E::Wall}});
    pieces.PrefabEdgeOuter = edge.WriteWall("EdgeOuter", "CityOuterGround", "CityOuterWall", StepPath(true));
    pieces.PrefabEdgeInner = edge.WriteWall("EdgeInner", "CityInnerGround", "CityInnerWall", StepPath(false));

    pieces.Rivermiddle = {edge.WriteRiver("RiverMiddle", "RiverMiddle", E::HalfBlock)};
    pieces.RiverEnd = edge.WriteRiver("RiverEnd", "RiverEnd", E::HalfBlock + E::Wall);
    pieces.RiverEndOuter = edge.WriteRiver("RiverEndOuter", "RiverEndOuter", E::Wall);
    pieces.RiverEndInner = edge.WriteRiver("RiverEndInner", "RiverEndInner", 2 * E::HalfBlock + E::Wall);

    pieces.BeachEdge = edge.WriteBeach("BeachEdge", "BeachGround", E::HalfEdge);
    pieces.Pier = edge.WriteBeach("Pier", "BeachGround", E::HalfEdge, /*hasPier=*/true);
    pieces.BeachFiller = edge.WriteBeach("BeachFiller", "BeachFillerGround", E::HalfGap);
    pieces.BeachEdgeEnd = edge.WriteBeachEnd();
    return pieces;
}

}  // namespace game
