#include "engine/render/DebugDraw.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(DebugDraw, LinesStayForTheirTimeAndOnlyWhileSomebodyLooks) {
    DebugDraw::Line(Zero, Up, Rgb(0xFF0000), 10);
    {
        DebugDraw::Viewer viewer;
        EXPECT_EQ(viewer.Lines().size(), 0u);
        DebugDraw::Line(Zero, Up);
        DebugDraw::Line(Zero, Right, Rgb(0xFF0000), 1);
        EXPECT_EQ(viewer.Lines().size(), 2u);
        DebugDraw::Advance(0);  // a paused game draws its lines anew each frame
        EXPECT_EQ(viewer.Lines().size(), 1u);
        DebugDraw::Advance(0.5f);
        EXPECT_EQ(viewer.Lines().size(), 1u);
        DebugDraw::Advance(0.5f);
        EXPECT_EQ(viewer.Lines().size(), 0u);
        DebugDraw::Line(Zero, Up, Rgb(0xFF0000), 10);
    }
    EXPECT_EQ(DebugDraw::Viewer().Lines().size(), 0u);
}

}  // namespace
}  // namespace engine
