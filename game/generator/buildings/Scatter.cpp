// Chance within block templates: an object that is there or not, and one of several.
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/generator/CityGen.h"
#include "game/generator/Pick.h"

namespace game {

namespace {

// In a generated city every peer draws the same.
RandomGenerator& RandomOf(const Component& component) {
    CityGen* city = component.Owner().GetInParents<CityGen>(/*includeInactive=*/true);
    return city ? city->random : SharedRandom();
}

}  // namespace

class RandomSpawn final : public Component {
public:
    float Possibility = 0.5f;
    float Show = 0;  // the last draw

    void OnEnable() override {
        Show = RandomOf(*this).NextFloat();
        Owner().SetActive(Show >= Possibility);
    }
};
COMPONENT(RandomSpawn) { field("Possibility", &RandomSpawn::Possibility).Range(0, 1).Help("That the object is hidden"); }

class SpawnRandomObject final : public Component {
public:
    std::vector<Ref<SceneObject>> ObjectSelection;
    Color color{1, 1, 1, 1};  // for editors
    bool randomRotation = false, randomScale = false;
    float rotation = 0, scaleVariationAmount = 1;  // as drawn last

    void OnStart() override { SpawnObjects(); }
    void SpawnObjects() {
        RandomGenerator& random = RandomOf(*this);
        rotation = randomRotation ? static_cast<float>(random.NextInt(0, 360)) : 0;
        scaleVariationAmount = randomScale ? random.NextFloat(0.9f, 1.1f) : 1;
        SceneObject& made = GetStage().Copy(*PickFrom(ObjectSelection, random), &Owner());
        made.SetPositionAndRotation(Owner().Position(), AngleAxis(rotation, Up));
        made.SetLocalScale(Vec3(scaleVariationAmount));
    }
};
COMPONENT(SpawnRandomObject) {
    field("ObjectSelection", &SpawnRandomObject::ObjectSelection);
    field("color", &SpawnRandomObject::color);
    field("randomRotation", &SpawnRandomObject::randomRotation);
    field("randomScale", &SpawnRandomObject::randomScale);
}

}  // namespace game
