/*
 * Gives the list an outline on the ground and a top height for each active generated house that
 * has more than one child. AddHousesTo walks the houses and passes on their first child, which has
 * to be the lowest storey. Add then measures that storey's box collider. A house adds nothing if
 * the collider is missing, its layer is not shown or it is out of view.
 */
#include "engine/physics/Colliders.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"
#include "game/generator/CityGen.h"

namespace game {

namespace {

// Nothing is drawn behind the city's houses. The collider of the lowest storey reaches up to the roof.
class HouseHorizon : public SceneDrawer {
    void AddTo(MeshList&, const DrawnScene&) override {}

    void AddHousesTo(MeshList& list, const DrawnScene& scene) override {
        for (const CityGen* city : scene.Objects.FindAll<CityGen>()) {
            if (!city->GeneratedBuildings) continue;
            for (const SceneObject* house : city->GeneratedBuildings->Children())
                if (house->IsActive() && house->Children().size() > 1) Add(list, *house->Children()[0]);
        }
    }

    static void Add(MeshList& list, const SceneObject& storey) {
        const auto* walls = storey.Get<BoxCollider>();
        if (!walls || !list.Shows(storey.Layer())) return;
        const Vec3 half = walls->Size() / 2.0f, middle = storey.ToWorld(walls->Center());
        if (!list.Sees(middle, Length(half))) return;
        std::array<Vec2, 4> outline;
        // The corners go round once, without crossing: (-x, -z), (x, -z), (x, z), (-x, z).
        for (size_t i = 0; i < 4; ++i) {
            const Vec3 corner(i == 0 || i == 3 ? -half.x : half.x, 0, i < 2 ? -half.z : half.z);
            const Vec3 at = storey.ToWorld(walls->Center() + corner);
            outline[i] = {at.x, at.z};
        }
        // The half height is taken unturned and unscaled, so storeys must stand upright at scale
        // 1.
        list.Houses().Add(outline, middle.y + half.y);
    }
};
SCENE_DRAWER(HouseHorizon);

}  // namespace

}  // namespace game
