/*
 * Checks how long debug lines are kept, first through a Viewer with time moved by hand, then
 * through the "debug" layer of a peer of its own.
 */
#include "engine/render/DebugDraw.h"

#include "engine/entities/World.h"
#include "engine/render/DebugLayers.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(DebugDraw, LinesStayForTheirTimeAndOnlyWhileSomebodyLooks) {
    // Nobody is looking yet, so even a line for 10 s is not kept.
    DebugDraw::Line(Zero, Up, Rgb(0xFF0000), 10);
    {
        DebugDraw::Viewer viewer;
        EXPECT_EQ(viewer.Lines().size(), 0u);
        DebugDraw::Line(Zero, Up);
        DebugDraw::Line(Zero, Right, Rgb(0xFF0000), 1);
        EXPECT_EQ(viewer.Lines().size(), 2u);
        DebugDraw::Advance(0);  // a paused game draws its lines anew each frame
        EXPECT_EQ(viewer.Lines().size(), 1u);
        // The line for 1 s survives the first half second and is gone after the second.
        DebugDraw::Advance(0.5f);
        EXPECT_EQ(viewer.Lines().size(), 1u);
        DebugDraw::Advance(0.5f);
        EXPECT_EQ(viewer.Lines().size(), 0u);
        DebugDraw::Line(Zero, Up, Rgb(0xFF0000), 10);
    }
    // The last line had 10 s left but went with its viewer.
    EXPECT_EQ(DebugDraw::Viewer().Lines().size(), 0u);
}

TEST(DebugDraw, LinesReachTheLayerWhileItIsOn) {
    Peer peer("own lines");
    const Peer::Scope as(peer);
    DebugLayer& layer = *std::ranges::find(DebugLayers(), "debug", &DebugLayer::Name);
    DebugDraw::Line(Zero, Right);
    layer.IsOn = true;
    DebugDraw::Line(Zero, Up);
    LayerCanvas canvas;
    World world;
    layer.Draw(canvas, world, {});
    layer.IsOn = false;
    EXPECT_EQ(canvas.Shapes.Count(), 1u);
}

}  // namespace
}  // namespace engine
