#include "city/ground/Components.h"
#include "city/view/LayoutView.h"
#include "engine/entities/EntityManager.h"
#include "engine/render/SceneView.h"

namespace city {

namespace {

// Streets, houses and trees. The meshes of the world's layout are made when one appears, and let go with it.
class CityView : public SceneDrawer {
    void AddHousesTo(MeshList& list, const DrawnScene& scene) override {
        if (Follow(scene)) layout_->AddHousesTo(list, *scene.Entities);
    }
    void AddTo(MeshList& list, const DrawnScene& scene) override {
        if (Follow(scene)) layout_->AddTo(list, *scene.Entities, scene.WorldTime);
    }

    bool Follow(const DrawnScene& scene) {
        const auto* reference = scene.Entities ? scene.Entities->TrySingle<CityLayoutReference>() : nullptr;
        if (!reference) layout_.reset();
        else if (!layout_ || layout_->Layout() != reference->Layout) layout_.emplace(reference->Layout);
        return layout_.has_value();
    }

    std::optional<LayoutView> layout_;
};
SCENE_DRAWER(CityView);

}  // namespace

}  // namespace city
