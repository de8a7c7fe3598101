#include "engine/render/Material.h"
#include "engine/render/MeshRenderer.h"

// What docs/drawing.md shows.
namespace engine::drawing_page {

void Paint(MeshRenderer& renderer) {
    renderer.material = "CornerMark";
    renderer.SharedMaterial().Set("_BaseColor", Rgb(0x3A8BFF));  // for all who share it
    renderer.OwnMaterial().Set("_BaseColor", Rgb(0xD33C2E));     // a copy, which goes with the renderer
    renderer.values["_Steering"] = 0.3f;                         // for this renderer, without a copy
}

}  // namespace engine::drawing_page
