#include "city/ground/Components.h"
#include "city/view/LayoutView.h"
#include "engine/entities/EntityManager.h"
#include "engine/render/SceneView.h"

namespace city {

namespace {

// Streets, houses and trees. The meshes of the world's layout are made when one appears, and let go with it.
class CityView : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene& scene) override {
        const auto* reference = scene.Entities ? scene.Entities->TrySingle<CityLayoutReference>() : nullptr;
        if (!reference) return layout_.reset();
        if (!layout_ || layout_->Layout() != reference->Layout) layout_.emplace(reference->Layout);
        layout_->AddTo(list, *scene.Entities);
    }

    std::optional<LayoutView> layout_;
};
SCENE_DRAWER(CityView);

}  // namespace

}  // namespace city
