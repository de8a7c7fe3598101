#include "engine/ui/OnScreen.h"
#include "engine/window/OverlayPass.h"
#include "engine/window/drawing/QuadPass.h"

namespace engine {

namespace {

// The interface is drawn last and at the window's full size, however small the scene was drawn.
class InterfacePass final : public OverlayPass {
public:
    void Draw(const Overlay& overlay) override { quads_.Draw(ui::Painted(), overlay.Size, overlay.Textures); }

private:
    QuadPass quads_;
};
OVERLAY_PASS(InterfacePass);

}  // namespace

}  // namespace engine
