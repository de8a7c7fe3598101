#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/Game.h"

namespace game {

// Puts copies of a template below its object when that is loaded: the places where players appear, the city of an instance.
class Placements final : public Component {
public:
    Ref<SceneObject> original;
    std::vector<Vec4> places;  // x, y, z and the turn about y
    bool isBuilt = false;

    void Build() {
        if (!original || std::exchange(isBuilt, true)) return;
        // A template that several others name may not have had its turn yet.
        for (Placements* inner : original->GetAllInChildren<Placements>(/*includeInactive=*/true)) inner->Build();
        for (const Vec4& place : places) {
            SceneObject& copy = GetStage().Copy(*original, &Owner());
            copy.SetLocalPosition(Vec3(place));
            copy.SetLocalRotation(AngleAxis(place.w, Up));
        }
    }
};
COMPONENT(Placements) {
    field("original", &Placements::original);
    field("places", &Placements::places).Help("x, y and z in metres, and the turn about y in degrees");
    field("isBuilt", &Placements::isBuilt).Hidden();
    field.Parts<&Placements::Build>();
}

}  // namespace game
