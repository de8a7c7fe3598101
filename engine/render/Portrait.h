#pragma once

#include "engine/render/MeshList.h"
#include "engine/render/Texture.h"

namespace engine {

// A picture of an object and all that is active below it, on a clear background. The object may be a template: nothing is
// copied and nothing runs.
//
//     Texture icon({128, 128}, PixelFormat::Rgba);
//     Portrait{.Of = pistol, .Into = icon, .Turn = 90}.Order();
struct Portrait {
    Ref<const SceneObject> Of;
    Ref<Texture> Into;
    float Turn = 215;  // degrees: the way the camera looks; at 180 it faces the object's front
    float Down = 18;

    // It is drawn once, before the next picture. While nobody looks, the order waits.
    void Order() const;

    // For the renderer.
    static std::vector<Portrait> TakeOrders();
    void Fill(MeshList& list) const;
};

}  // namespace engine
