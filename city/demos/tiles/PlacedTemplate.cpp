#include "engine/scene/Describe.h"
#include "engine/scene/SceneBuilder.h"
#include "engine/scene/Stage.h"

namespace city::tiles {

// Puts a copy of a template below its object while the scene loads. A scene's file can then name what is large.
struct PlacedTemplate : engine::SceneBuilder {
    engine::Ref<engine::SceneObject> original;

    void BuildScene() override { GetStage().Copy(*original, &Owner()); }
};
COMPONENT(PlacedTemplate) { field("original", &PlacedTemplate::original); }

}  // namespace city::tiles
