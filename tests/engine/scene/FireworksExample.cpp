/*
 * Launches three copies of a rocket template, one a second, counts their bursts through an event,
 * and switches the launcher off once no rocket is left.
 */
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

struct Rocket : Component {
    float speed = 50;
    Event<Rocket&> Burst;

    void OnFrame() override {
        Owner().SetPosition(Owner().Position() + Up * (speed * GetStage().Time.Now().Delta));
        if (Owner().Position().y < 100) return;
        Burst(*this);
        Destroy(&Owner());  // at the end of the frame; DestroyNow does not wait
    }
};
COMPONENT(Rocket) { field("speed", &Rocket::speed); }

struct Fireworks : Component {
    Ref<Rocket> rocket;  // a template
    int Bursts = 0;

    void OnStart() override { StartRoutine(Show(3)); }
    Routine Show(int rockets) {
        for (int i = 0; i < rockets; ++i) {
            Rocket& copy = GetStage().Copy(*rocket);
            copy.Owner().SetPosition(Owner().Position());
            copy.Burst.Add(this, [this](Rocket&) { ++Bursts; });  // forgotten when the fireworks go
            co_await Seconds(1);
        }
        // The search does not find the template itself, so the wait can end when the last copy has
        // been destroyed.
        co_await While([this] { return GetStage().FindFirst<Rocket>() != nullptr; });
        Owner().SetActive(false);
    }
};
COMPONENT(Fireworks) { field("rocket", &Fireworks::rocket); }

TEST(Fireworks, EndWhenAllRocketsHaveBurst) {
    Stage stage;
    Fireworks& fireworks = stage.Create("Fireworks").Add<Fireworks>();
    fireworks.rocket = stage.CreateTemplate("Rocket").Add<Rocket>();  // in time: start hooks run before the next frame
    // 500 frames of 0.01 s make 5 s. At speed 50 a rocket needs about 2 s to reach height 100, so
    // the third, launched at about 2 s, bursts near 4 s.
    for (int frame = 0; frame < 500; ++frame) stage.Frame(0.01f);
    EXPECT_EQ(fireworks.Bursts, 3);
    EXPECT_FALSE(fireworks.Owner().IsActive());
}

}  // namespace engine
