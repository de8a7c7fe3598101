/*
 * Lets generated places vary. One component hides its object by chance, the other puts a copy of a
 * randomly picked template below its owner, at the owner's place, turned and scaled as its options
 * allow. Both draw from the generator of the city above them, or from the shared one if there is
 * no city.
 */
#include "game/generator/Scatter.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/generator/CityGen.h"
#include "game/generator/Pick.h"

namespace game {

COMPONENT(RandomSpawn) { field("Possibility", &RandomSpawn::Possibility).Range(0, 1).Help("That the object is hidden"); }
COMPONENT(SpawnRandomObject) {
    field("ObjectSelection", &SpawnRandomObject::ObjectSelection);
    field("color", &SpawnRandomObject::color);
    field("randomRotation", &SpawnRandomObject::randomRotation);
    field("randomScale", &SpawnRandomObject::randomScale);
}

namespace {

RandomGenerator& RandomOf(const Component& component) {
    CityGen* city = component.Owner().GetInParents<CityGen>(/*includeInactive=*/true);
    return city ? city->random : SharedRandom();
}

}  // namespace

void RandomSpawn::OnEnable() {
    Show = RandomOf(*this).NextFloat();
    // The object stays if the draw reaches Possibility: at 0.3 a draw of 0.2 hides it, one of 0.5
    // keeps it.
    Owner().SetActive(Show >= Possibility);
}

void SpawnRandomObject::SpawnObjects() {
    if (ObjectSelection.empty()) return Log::Error("{}: its ObjectSelection is empty", PathInScene(*this));
    RandomGenerator& random = RandomOf(*this);
    // An option that is off draws nothing, so switching it changes what later draws from the same
    // generator give.
    rotation = randomRotation ? static_cast<float>(random.NextInt(0, 360)) : 0;
    scaleVariationAmount = randomScale ? random.NextFloat(0.9f, 1.1f) : 1;
    SceneObject& made = GetStage().Copy(*PickFrom(ObjectSelection, random), &Owner());
    made.SetPositionAndRotation(Owner().Position(), AngleAxis(rotation, Up));
    made.SetLocalScale(Vec3(scaleVariationAmount));
}

}  // namespace game
