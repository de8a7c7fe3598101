#include "engine/ui/OnScreen.h"
#include "engine/window/OverlayPass.h"
#include "engine/window/drawing/QuadPass.h"

namespace engine {

namespace {

// The interface is drawn last and at the window's full size, however small the scene was drawn.
class InterfacePass final : public OverlayPass {
public:
    void Prepare() override {
        painted_ = &ui::Painted();
        quads_.Upload(*painted_);  // later the driver would first have to draw the scene
    }
    void Draw(const Overlay& overlay) override { quads_.Draw(*painted_, overlay.Size, overlay.Textures); }

private:
    QuadPass quads_;
    const QuadList* painted_ = nullptr;
};
OVERLAY_PASS(InterfacePass);

}  // namespace

}  // namespace engine
