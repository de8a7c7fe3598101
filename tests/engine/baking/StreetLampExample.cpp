#include "engine/baking/Baking.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

enum class LampMode { Off, Steady, Flickering };

// What people place in a scene, and what they can tell it.
struct StreetLamp : Component {
    float brightness = 100;
    LampMode mode = LampMode::Steady;
    Ref<SceneObject> bulb;

    void OnStart() override {
        if (mode == LampMode::Flickering) StartRoutine(Flicker());
    }
    Routine Flicker() {
        while (true) {
            bulb->SetActive(!bulb->IsActive());
            co_await Seconds(0.25f);
        }
    }
};
COMPONENT(StreetLamp) {
    field("brightness", &StreetLamp::brightness).Range(0, 1000).Unit("lm");
    field("mode", &StreetLamp::mode);
    field("bulb", &StreetLamp::bulb).Help("Is switched on and off");
}

// What the simulation keeps of it.
struct LampLight {
    float Brightness = 0;
};
BAKER(StreetLamp) { baker.Add(baker.Self(Place::Fixed), LampLight{authoring.brightness}); }

TEST(StreetLamp, FlickersAndIsBaked) {
    Stage stage;
    Assets::SetRoot("tests/engine/baking");  // "content" in the game
    Scene* scene = stage.LoadScene("StreetLamp");
    SceneObject* bulb = stage.Find("Lamp")->FindChild("Bulb");
    stage.Frame();
    EXPECT_FALSE(bulb->IsActive());
    stage.Frame(0.3f);
    EXPECT_TRUE(bulb->IsActive());

    EntityManager entities;
    LoadBaked(entities, Bake(scene->Roots()));
    UpdateSections(entities);
    EXPECT_EQ(entities.Single<LampLight>().Brightness, 100);
}

}  // namespace engine
