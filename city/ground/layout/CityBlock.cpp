#include "city/ground/CityBlock.h"

#include "city/ground/Components.h"
#include "engine/baking/Baker.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>

namespace city {

class CityLayoutAuthoring : public Component {
public:
    RecordRef<CityLayout> Layout;
};
COMPONENT(CityLayoutAuthoring) {}
BAKER(CityLayoutAuthoring) {
    if (authoring.Layout) baker.Add(baker.Extra(), CityLayoutReference{authoring.Layout});
}

COMPONENT(CityBlock) {}
BAKER(CityBlock) {
    if (!authoring.Layout) throw std::runtime_error("blocks are worked out from the roads, and cannot be placed by hand");
    baker.Add(baker.Self(Place::Fixed), CityBlockComponent{authoring.Index});
}

SceneObject& PlaceLayout(const RecordRef<CityLayout>& layout, SceneObject& parent) {
    Stage& stage = parent.GetStage();
    SceneObject& root = stage.Create("Layout", &parent);
    root.Add<CityLayoutAuthoring>().Layout = layout;
    for (size_t index = 0; index < layout->Blocks.size(); ++index) {
        SceneObject& object = stage.Create(fmt::format("Block{}", index), &root);
        object.SetTag("Block");
        object.SetPositionAndRotation(AtHeight(layout->Blocks[index].Bounds.Middle()), Identity);
        CityBlock& block = object.Add<CityBlock>();
        block.Layout = layout;
        block.Index = static_cast<int>(index);
    }
    return root;
}

}  // namespace city
