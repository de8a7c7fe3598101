/*
 * Builds a city on a grid of squareCount by RowCount crossings, centred on the origin. For each
 * place it works out which neighbours have a street, then picks the template and the quarter turns
 * that offer just those arms. Streets are decided by numbers drawn from the seed and the place, so
 * both ends of a street reach the same answer without sharing state. Laying comes first, then
 * connecting, then baking; the pictures of the streets come last, as they follow the connected
 * paths.
 */
#include "city/road/tools/TestSceneRoadGenerator.h"

#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

RECORD(RoadGeneratorPrefab) {
    field("Prefab", &RoadGeneratorPrefab::Prefab);
    field("RoadViewPrefab", &RoadGeneratorPrefab::RoadViewPrefab);
    field("AngleOffset", &RoadGeneratorPrefab::AngleOffset);
}

ASSET(RoadGeneratorPrefabContainer) {
    field("straightRoadOffset", &RoadGeneratorPrefabContainer::straightRoadOffset).Unit("m");
    field("lightParentName", &RoadGeneratorPrefabContainer::lightParentName);
    field("generatorPrefabDictionary", &RoadGeneratorPrefabContainer::generatorPrefabDictionary);
}

COMPONENT(TestSceneRoadGenerator) {
    field("roadParent", &TestSceneRoadGenerator::roadParent);
    field("lightParent", &TestSceneRoadGenerator::lightParent);
    field("pedestrianSupported", &TestSceneRoadGenerator::pedestrianSupported);
    field("createOffset", &TestSceneRoadGenerator::createOffset).Range(0, 10000).Unit("m");
    field("squareCount", &TestSceneRoadGenerator::squareCount).Range(0, 1000);
    field("rowCount", &TestSceneRoadGenerator::rowCount).Range(0, 1000);
    // The upper end is the share that HasStreet can leave out at most, as ThatCanBeMissing there
    // says.
    field("missingStreets", &TestSceneRoadGenerator::missingStreets).Range(0, 0.25);
    field("seed", &TestSceneRoadGenerator::seed);
    field("addGraphicsRoad", &TestSceneRoadGenerator::addGraphicsRoad);
    field("roadGeneratorPrefabContainer", &TestSceneRoadGenerator::roadGeneratorPrefabContainer);
    field("avenueEvery", &TestSceneRoadGenerator::avenueEvery).Range(0, 1000);
    field("sideStreetPrefabContainer", &TestSceneRoadGenerator::sideStreetPrefabContainer);
    field("avenueAndSideStreetPrefabContainer", &TestSceneRoadGenerator::avenueAndSideStreetPrefabContainer);
    field("createdSegments", &TestSceneRoadGenerator::createdSegments);
    field("additionalObjects", &TestSceneRoadGenerator::additionalObjects);
}

namespace {

// Bit i: a street towards local index i (-z, -x, z, x). Templates lie as their unturned segments do.
constexpr int Arms(SegmentType type) {
    switch (type) {
        case SegmentType::Crossroad:
            return 0b1111;
        case SegmentType::CrossRoadT:
            return 0b0111;
        case SegmentType::TurnRoad:
            return 0b1100;
        case SegmentType::StraightRoad:
            return 0b0101;
    }
    return 0;
}
// Rotates the four bits, so that one quarter turn takes z to x and x to -z. A turn 0b1100 becomes
// 0b1001, a straight 0b0101 becomes 0b1010.
constexpr int Turned(int arms, int quarterTurns) { return ((arms << quarterTurns) | (arms >> (4 - quarterTurns))) & 0b1111; }
// In the order of the bits above. The y of the grid is the z of the world.
constexpr Int2 Steps[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};

}  // namespace

// Parents that are already set are kept, but the list of segments is made anew from this scene.
// What it takes over will be destroyed by the next Clear, and so by the next Create.
void TestSceneRoadGenerator::UpdateExistSegments() {
    const Scene* scene = Owner().GetScene();
    if (!roadParent) {
        for (RoadParent* parent : GetStage().FindAll<RoadParent>()) {
            if (parent->Owner().GetScene() != scene) continue;
            roadParent = parent;
            break;
        }
    }
    if (!lightParent && roadGeneratorPrefabContainer) {
        lightParent = GetStage().Find(roadGeneratorPrefabContainer->lightParentName);
    }
    createdSegments.clear();
    for (RoadSegmentCreator* segment : GetStage().FindAll<RoadSegmentCreator>()) {
        if (segment->Owner().GetScene() == scene) createdSegments.push_back(segment);
    }
}

void TestSceneRoadGenerator::Create() {
    LaySegments();
    if (!roadParent) return;
    // From here on the order matters: AddStraightRoads follows the lanes' paths to the far ends,
    // so the segments have to be connected before it.
    roadParent->ConnectSegments();
    if (pedestrianSupported) {
        roadParent->ConnectPedestrianNodes();
    } else {
        for (PedestrianNode* node : GetStage().FindAll<PedestrianNode>()) node->Owner().SetActive(false);
    }
    roadParent->BakePathData();
    AddStraightRoads();
}

void TestSceneRoadGenerator::LaySegments() {
    // Happens before the parent is checked, so the former city goes even if no new one can be
    // laid.
    Clear();
    if (!roadParent) {
        Log::Information("TestSceneRoadGenerator. Assign road parent");
        return;
    }
    for (int x = 0; x < squareCount; ++x) {
        for (int y = 0; y < RowCount(); ++y) {
            if (RoadSegmentCreator* segment = CreateSegment(x, y)) createdSegments.push_back(segment);
        }
    }
    roadParent->AddCrossroads();
}

void TestSceneRoadGenerator::Clear() {
    CollectionExtension::DestroySceneObjects(createdSegments);
    CollectionExtension::DestroySceneObjects(additionalObjects);
    if (!lightParent) return;
    // Backwards, because destroying a child moves up those behind it. Inactive children are left.
    for (int i = lightParent->ChildCount() - 1; i >= 0; --i) {
        if (lightParent->Child(i)->IsActive()) DestroyNow(lightParent->Child(i));
    }
}

bool TestSceneRoadGenerator::IsAvenue(int line, int lineCount) const {
    return avenueEvery <= 0 || line % avenueEvery == 0 || line == lineCount - 1;
}

// Streets lead to every neighbour. Of those that are neither border nor avenue some may be missing, at most one at each
// crossing: so every place can still be reached from every other.
bool TestSceneRoadGenerator::HasStreet(int x, int y, int direction) const {
    const Int2 size{squareCount, RowCount()};
    const Int2 from{x, y};
    const Int2 to = from + Steps[direction];
    if (to.x < 0 || to.y < 0 || to.x >= size.x || to.y >= size.y) return false;
    const bool alongX = from.y == to.y;
    // The line a street lies on: its row if it runs along x, its column if it runs along z.
    const int line = alongX ? y : x;
    const int lineCount = alongX ? size.y : size.x;
    if (missingStreets <= 0 || line == 0 || line == lineCount - 1) return true;
    // Needs its own check of avenueEvery, because IsAvenue is true for every line at 0 and no
    // street could then be missing.
    if (avenueEvery > 0 && IsAvenue(line, lineCount)) return true;
    if (std::min(size.x, size.y) == 2) return true;  // a mere ring would be left, on which nobody can turn back

    // Every four crossings form a block, which may lose streets of one direction only.
    const Int2 first{std::min(from.x, to.x), std::min(from.y, to.y)};
    if ((alongX ? first.x : first.y) % 2 != 0) return true;  // leads to another block
    const auto draw = [this](int number) {
        // Each number has its own generator, so the result does not depend on the order in which
        // places are asked. The sum is unsigned and may wrap, which also lets negative seeds work.
        return RandomGenerator::FromIndex(static_cast<uint32_t>(seed) * 7919u + static_cast<uint32_t>(number)).NextFloat();
    };
    // One draw for the whole block, so that its four streets agree on the direction that may be
    // lost.
    const bool losesAlongX = draw(first.x / 2 + first.y / 2 * size.x) < 0.5f;
    constexpr float ThatCanBeMissing = 0.25f;  // of all: every second one, of one direction
    // Numbers from size.x * size.y on are clear of those of the blocks. Streets along x and z from
    // the same crossing share a number, but only one of them can be up for loss. With
    // missingStreets 0.1, a street that may go does so at a draw below 0.4, and 0.4 of a quarter
    // is the 0.1 asked for.
    return alongX != losesAlongX || draw(size.x * size.y + first.x + first.y * size.x) >= missingStreets / ThatCanBeMissing;
}

TestSceneRoadGenerator::Cell TestSceneRoadGenerator::FindCell(int x, int y) const {
    // A column of the grid is a line along z, a row is a line along x.
    const bool avenueAlongZ = IsAvenue(x, squareCount);
    const bool avenueAlongX = IsAvenue(y, RowCount());
    int arms = 0;
    for (int direction = 0; direction < 4; ++direction) arms |= HasStreet(x, y, direction) << direction;
    const int along = avenueAlongZ ? 0b0101 : 0b1010;
    // One avenue with a side street going off it. Where the streets only follow the avenue, the
    // place is a plain piece of avenue and takes the avenue templates.
    const bool mixed = avenueAlongZ != avenueAlongX && arms != along;
    const auto& templates = mixed                          ? avenueAndSideStreetPrefabContainer
                            : avenueAlongZ || avenueAlongX ? roadGeneratorPrefabContainer
                                                           : sideStreetPrefabContainer;
    for (const SegmentType type :
         {SegmentType::Crossroad, SegmentType::CrossRoadT, SegmentType::TurnRoad, SegmentType::StraightRoad}) {
        // Starts at 1 for an avenue along x, since mixed templates have theirs along z. A
        // crossroad fits at any turn and would otherwise be taken unturned. In a plain grid, place
        // (0, 1) has arms 0b1101, which is the T-junction 0b0111 after two turns.
        for (int turns = mixed && avenueAlongX; turns < 4; ++turns) {
            if (Turned(Arms(type), turns) == arms) return {type, turns, templates.Get()};
        }
    }
    return {SegmentType::TurnRoad, 3, templates.Get()};  // a grid without streets
}

// Only makes the segment and its picture; entering it in createdSegments is up to the caller.
// Without a template the place stays empty and the rest of the grid is still laid.
RoadSegmentCreator* TestSceneRoadGenerator::CreateSegment(int x, int y) {
    const auto [type, turns, templates] = FindCell(x, y);
    const RoadGeneratorPrefab* prefab = templates ? templates->generatorPrefabDictionary.Find(type) : nullptr;
    if (!prefab || !prefab->Prefab) {
        Log::Error("TestSceneRoadGenerator. No template for the segment at {}, {}", x, y);
        return nullptr;
    }
    // Centres the grid: with 5 segments 10 m apart, x runs from -20 to 20; with 4, from -15 to 15.
    const Vec3 position{createOffset * (0.5f + static_cast<float>(x) - static_cast<float>(squareCount) * 0.5f), 0,
                        createOffset * (0.5f + static_cast<float>(y) - static_cast<float>(RowCount()) * 0.5f)};
    const Quat rotation = AngleAxis(prefab->AngleOffset + 90 * static_cast<float>(turns), Up);
    RoadSegmentCreator& segment = GetStage().Copy(*prefab->Prefab, roadParent ? &roadParent->Owner() : nullptr);
    segment.Owner().SetPositionAndRotation(position, rotation);
    // Many places use the same template, so the ids are renewed before anything is connected.
    if (RoadSegment* road = segment.Owner().Get<RoadSegment>()) road->RegenerateIds();
    AddGraphics(prefab, position, rotation, 1);
    return &segment;
}

// Relies on connected segments: a node without external lanes, or whose first lane leads to no
// node, gets no picture.
void TestSceneRoadGenerator::AddStraightRoads() {
    if (!addGraphicsRoad || !roadGeneratorPrefabContainer) return;
    const auto* street = roadGeneratorPrefabContainer->generatorPrefabDictionary.Find(SegmentType::StraightRoad);
    for (const auto& segment : createdSegments) {
        const TrafficLightCrossroad* crossroad = segment ? segment->trafficLightCrossroad.Get() : nullptr;
        if (!crossroad) continue;
        for (const auto& node : crossroad->trafficNodes) {
            if (!node) continue;
            if (node->externalLanes.empty()) {
                Log::Information("{} 0 external lanes", crossroad->Name());
                continue;
            }
            // Each street once: from the end that looks forward or right.
            const Vec3 forward = node->Owner().Forward();
            // The two ends of a street look at each other, so one of them looks towards +z or +x
            // and passes. The 0.9 leaves room for rounding in the rotation.
            if (forward.z <= 0.9f && forward.x <= 0.9f) continue;
            const auto& paths = node->externalLanes[0].paths;
            const TrafficNode* far = !paths.empty() && paths[0] ? paths[0]->connectedTrafficNode.Get() : nullptr;
            if (!far) continue;
            // Halfway between the left and right side points of a node, so that the picture is
            // centred across the road.
            const auto middle = [](const TrafficNode& end) {
                return (TrafficNodeExtension::GetLeftSidePoint(end, 0) + TrafficNodeExtension::GetRightSidePoint(end, 0)) *
                       0.5f;
            };
            const Vec3 start = middle(*node);
            const Vec3 end = middle(*far);
            const bool alongX = std::abs(Normalized(end - start).x) >= 0.9f;
            // The picture is stretched along its own x axis, so it fits a street along x unturned
            // and needs 90 degrees for one along z. For ends 10 m apart, the default offset gives
            // a length of 5.92128.
            AddGraphics(street, (start + end) * 0.5f, alongX ? Identity : AngleAxis(90, Up),
                        Distance(start, end) - roadGeneratorPrefabContainer->straightRoadOffset);
        }
    }
}

void TestSceneRoadGenerator::AddGraphics(const RoadGeneratorPrefab* prefab, const Vec3& position, const Quat& rotation,
                                         float length) {
    if (!addGraphicsRoad || !prefab || !prefab->RoadViewPrefab) return;
    SceneObject& graphics = GetStage().Copy(*prefab->RoadViewPrefab, &Owner());
    graphics.SetPositionAndRotation(position, rotation);
    // A length of 1 stands for a segment's own picture, which keeps the scale of its template.
    if (length != 1) graphics.SetLocalScale({length, 1, 1});
    // Pictures hang below this object and not below their segments, so Clear finds them through
    // this list.
    additionalObjects.push_back(graphics);
}

}  // namespace city
