/*
 * Checks which parts of a city are loaded around the cull point, and how the chunk creator sorts
 * scene objects. The first two tests start a whole city and compare the block indices found among
 * its entities with the layout it was built from. The third needs no running city: it puts two
 * houses on an editing stage and calls the creator directly.
 */
#include "city/graph/Components.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "city/graph/SubSceneChunkCreator.h"
#include "city/ground/Components.h"
#include "city/run/CityRun.h"
#include "engine/baking/Sections.h"
#include "engine/entities/Query.h"
#include "engine/render/MeshRenderer.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

struct ChunkedCity : CityRun {
    ChunkedCity() : CityRun("Scenes/ChunkedCity", [](CityValues& plan) { plan = {.Roads = {.Columns = 8, .Rows = 3}}; }) {}

    std::set<int> LoadedBlocks() {
        std::set<int> loaded;
        Query<const CityBlockComponent>(Entities()).Each([&](const CityBlockComponent& block) { loaded.insert(block.Index); });
        return loaded;
    }
    const std::vector<BlockLayout>& Blocks() { return Builder()->Layout()->Blocks; }
};

TEST(Chunks, ComeAndGoWithTheCullPoint) {
    ChunkedCity city;
    ASSERT_TRUE(city.Start());
    Query<const SceneSectionData, On<SectionLoaded>, Absent<RoadSectionData>> chunks(city.Entities());
    // The last x returns to the first, so chunks dropped on the way have to load a second time.
    for (const float x : {-450.0f, -200.0f, 0.0f, 30.0f, 450.0f, -450.0f}) {
        const Vec3 point{x, 0, 20};
        city.SetCullPoint(point);
        city.Run(0.05);
        chunks.Each([&](const SceneSectionData& chunk) {
            if (chunk.Section == 0) return;
            // Clamping the point to the box gives the nearest place in it. With the check below
            // this leaves a margin: blocks nearer than 100 must be loaded, chunks beyond 120 must
            // be gone, and in between either will do.
            EXPECT_LE(Distance(point, glm::clamp(point, chunk.Box.Min, chunk.Box.Max)), 120);
        });
        const std::set<int> loaded = city.LoadedBlocks();
        EXPECT_LT(loaded.size(), city.Blocks().size() / 2);
        // A block is there as soon as any corner of it is near.
        for (int index = 0; const BlockLayout& block : city.Blocks()) {
            const float distance =
                LengthOf(glm::clamp(FromAbove(point), block.Bounds.Low, block.Bounds.High) - FromAbove(point));
            EXPECT_TRUE(distance >= 100 || loaded.contains(index)) << "block " << index << " from " << x;
            ++index;
        }
    }
}

TEST(Chunks, AllStayWhileStreamingIsOff) {
    ChunkedCity city;
    city.Stage().FindFirst<StreamingLevelConfigAuthoring>()->streamingIsEnabled = false;
    ASSERT_TRUE(city.Start());
    city.Run(0.1);
    EXPECT_EQ(city.LoadedBlocks().size(), city.Blocks().size());
}

TEST(Chunks, TakeObjectsByLayerAndByTheMiddleOfTheirMeshes) {
    Stage stage(StageMode::Editing);
    auto& creator = stage.Create("Chunks").Add<SubSceneChunkCreator>();
    creator.objectFindMethod = SearchType::ByLayer;
    // The creator takes a bit mask, while SetLayer below takes the number of the bit.
    creator.targetLayer = 1u << 7;
    const auto house = [&](float x, float meshX) -> SceneObject& {
        SceneObject& object = stage.Create("House");
        object.SetLayer(7);
        object.SetPosition({x, 5, 10});
        SceneObject& walls = stage.Create("Walls", &object);
        walls.SetPosition({meshX, 5, 10});
        walls.Add<MeshRenderer>().mesh = "Box";
        return object;
    };
    house(10, 10);
    SceneObject& lopsided = house(90, 130);
    creator.Create();
    ASSERT_EQ(creator.chunkData.size(), 1u);
    // By their own positions the houses at x 10 and 90 share one chunk, placed midway at 50 and at
    // height 0. By its mesh the second house counts as 130, which gives it a chunk of its own.
    EXPECT_EQ(creator.chunkData.begin()->second.ChunkPosition(), Vec3(50, 0, 10));
    creator.positionSourceType = SubSceneChunkCreator::PositionSourceType::MeshCenter;
    creator.Create();
    EXPECT_EQ(creator.chunkData.size(), 2u);

    creator.postProcessNewObject = true;
    creator.postProcessDatas = {{"MeshRenderer", PostProcessType::DeleteObject}};
    creator.PostProcessNewObject(lopsided);
    // The walls carry the MeshRenderer, so the child is deleted and the house itself stays.
    EXPECT_EQ(lopsided.ChildCount(), 0);
}

}  // namespace
}  // namespace city
