#pragma once

#include "engine/render/Camera.h"

#include <memory>

namespace engine {

class CardTextures;
class Stage;

struct Overlay {
    Stage& On;
    Int2 Size;  // of the window
    Camera Eyes;
    CardTextures& Textures;
};

// Draws over the finished scene, at the window's full size. Say it in a .cpp file of this room: OVERLAY_PASS(InterfacePass);
// One is made for each Renderer. It finds the target bound, no depth test, no culling, and blending by straight alpha.
class OverlayPass {
public:
    virtual ~OverlayPass() = default;
    virtual void Prepare() {}  // before anything of the picture is drawn: portraits that are ordered now are in it
    virtual void Draw(const Overlay& overlay) = 0;

    struct Entry {
        explicit Entry(std::unique_ptr<OverlayPass> (*make)());
    };
};

#define OVERLAY_PASS(Type)                                   \
    static const ::engine::OverlayPass::Entry overlay##Type( \
        []() -> std::unique_ptr<::engine::OverlayPass> { return std::make_unique<Type>(); })

}  // namespace engine
