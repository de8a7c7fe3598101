/*
 * Two namespaces have a component called Gate, and a scene names both in full and one by the bare
 * name. The test loads it, saves it and loads the copy: full names keep their component and
 * reference, and the bare one is dropped with a message.
 */
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "tests/engine/scene/TestContent.h"

#include <gtest/gtest.h>

namespace north {
struct Gate : engine::Component {};
COMPONENT(Gate) {}
}  // namespace north

namespace south {
struct Gate : engine::Component {
    engine::Ref<engine::Component> twin;
};
COMPONENT(Gate) { field("twin", &Gate::twin); }
}  // namespace south

namespace engine {
namespace {

struct NamesInContent : TestContent {};

TEST_F(NamesInContent, AnAmbiguousOneIsRefusedAndAFullOneIsKept) {
    Write("Gates.scene", "object \"Wall\" #1\n  south::Gate\n    twin #1:north::Gate\n  north::Gate\n  Gate\n");
    const LogCapture log;
    ASSERT_TRUE(stage->SaveScene(*stage->LoadScene("Gates"), "Saved"));
    EXPECT_TRUE(log.Contains("'Gate' is ambiguous: write north::Gate or south::Gate"));

    const SceneObject& wall = *stage->LoadScene("Saved")->Roots().front();
    EXPECT_EQ(wall.Components().size(), 2u);
    EXPECT_EQ(wall.Get<south::Gate>()->twin.Get(), wall.Get<north::Gate>());
    // The one line is the message about the bare name, so saving and loading the copy added none.
    EXPECT_EQ(log.Lines().size(), 1u);
}

}  // namespace
}  // namespace engine
