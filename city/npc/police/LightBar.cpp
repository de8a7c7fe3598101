#include "city/City.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// Flashes the lamps on its object, one after the other.
class LightBar : public engine::Component {
public:
    std::vector<Ref<SceneObject>> lamps;
    float secondsEach = 0.22f;

    void OnFrame() override {
        if (lamps.empty()) return;
        const auto turn = static_cast<size_t>(GetStage().Time.Now().Elapsed / secondsEach) % lamps.size();
        for (size_t i = 0; i < lamps.size(); ++i)
            if (lamps[i]) lamps[i]->SetActive(i == turn);
    }
};
COMPONENT(LightBar) {
    field("lamps", &LightBar::lamps);
    field("secondsEach", &LightBar::secondsEach).Range(0.01, 10).Unit("s");
}

}  // namespace city
