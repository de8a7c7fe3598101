#include "city/npc/Health.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// Flashes the lamps on its object, one after the other, and lets its siren wail, until the car is a wreck.
class LightBar : public engine::Component {
public:
    std::vector<Ref<SceneObject>> lamps;
    Ref<SceneObject> siren;
    float secondsEach = 0.22f;

    void OnFrame() override {
        const auto* health = Owner().Get<IHealth>();
        const bool works = !health || health->IsAlive();
        if (siren) siren->SetActive(works);
        if (lamps.empty()) return;
        const auto turn = static_cast<size_t>(GetStage().Time.Now().Elapsed / secondsEach) % lamps.size();
        for (size_t i = 0; i < lamps.size(); ++i)
            if (lamps[i]) lamps[i]->SetActive(works && i == turn);
    }
};
COMPONENT(LightBar) {
    field("lamps", &LightBar::lamps);
    field("siren", &LightBar::siren);
    field("secondsEach", &LightBar::secondsEach).Range(0.01, 10).Unit("s");
}

}  // namespace city
