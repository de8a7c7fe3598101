#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

namespace city {

// Lays obstacles across a track, in rows that begin at the world's origin. Their parent can be moved afterwards.
struct RampGenerator : engine::Component {
    engine::Ref<engine::SceneObject> rampPrefab, prefabParent;
    int xCount = 1, zCount = 1;
    float xOffset = 2, zOffset = 5;

    void Generate() {
        while (!prefabParent->Children().empty()) engine::DestroyNow(prefabParent->Children().front());
        for (int i = 0; i < xCount; ++i) {
            for (int j = 0; j < zCount; ++j) {
                engine::SceneObject& ramp = GetStage().Copy(*rampPrefab, prefabParent.Get());
                ramp.SetPositionAndRotation({xOffset * static_cast<float>(i), 0, zOffset * static_cast<float>(j)},
                                            engine::Identity);
            }
        }
    }
    bool IsReady() const { return rampPrefab && prefabParent; }
};
COMPONENT(RampGenerator) {
    using T = RampGenerator;
    field("rampPrefab", &T::rampPrefab);
    field("prefabParent", &T::prefabParent).Help("Loses all that lies below it");
    field("xCount", &T::xCount).Range(0, 1000);
    field("zCount", &T::zCount).Range(0, 1000);
    field("xOffset", &T::xOffset).Unit("m");
    field("zOffset", &T::zOffset).Unit("m");
}
EDIT_ACTION(RampGenerator, "Generate", &RampGenerator::Generate, &RampGenerator::IsReady);

}  // namespace city
