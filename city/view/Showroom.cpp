// What the scenes that show things off need beyond content.
#include "city/view/LayoutMeshes.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/physics/Components.h"
#include "engine/render/Effects.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// Lets the lamp and the mesh of its object pulse.
struct ShowroomBeacon : Component {
    void OnFrame() override {
        const auto pulse = static_cast<float>(std::abs(std::sin(GetStage().Time.Now().Elapsed * 1.5)));
        auto* lamp = Owner().Get<PointLamp>();
        auto* bulb = Owner().Get<MeshRenderer>();
        if (!lamp || !bulb) return;
        lamp->intensity = 2 * pulse;
        bulb->values[StandardValue::EmissionColor] = Vec3(lamp->color.R, lamp->color.G, lamp->color.B) * pulse;
    }
};
COMPONENT(ShowroomBeacon) {}

// Puts a copy of an effect at its place, and starts it again whenever it has ended.
struct ShowroomEffect : Component {
    Ref<SceneObject> effect;
    float delay = 0;

    void OnStart() override {
        const SceneObject* original = effect.Get();
        if (original == &Owner() || (original && Owner().IsBelow(*original)))
            return Log::Error("{}: its effect holds the object itself, and would be copied without end", Name());
        StartRoutine(Show());
    }
    Routine Show() {
        co_await Seconds(delay);
        const Ref<ParticleEffect> copy = GetStage().Copy(*effect, &Owner()).Get<ParticleEffect>();
        while (true) {
            if (!copy->IsPlaying()) copy->Play();
            co_await Seconds(1);
        }
    }
};
COMPONENT(ShowroomEffect) {
    field("effect", &ShowroomEffect::effect);
    field("delay", &ShowroomEffect::delay).Range(0, 3600).Unit("s");
}

// Starts the body of its object with a speed, straight ahead. It stands after the PhysicsBodyAuthoring.
struct ShowroomPush : Component {
    float speed = 0;
};
COMPONENT(ShowroomPush) { field("speed", &ShowroomPush::speed).Range(0, 100).Unit("m/s"); }
BAKER(ShowroomPush) { baker.Add(baker.Self(), BodyVelocity{.Linear = authoring.Owner().Forward() * authoring.speed}); }

namespace {

// White, so that it takes any tint. The door is to one side, so that one sees when it is mirrored.
Mesh SmallHouse() {
    const House house{.Outline = {{-5, -4}, {5, -4}, {5, 4}, {-5, 4}},
                      .Height = 7,
                      .Look = {.Facade = Facade::WithoutShops,
                               .Floors = 2,
                               .Walls = Rgb(0xFFFFFF),
                               .Roof = Rgb(0xA8503A),
                               .RoofHeight = 2.6f},
                      .Door = {.Position = {-3.33f, 0, -4}, .Outward = -Forward}};
    return MakeHouseMesh({&house, 1});
}
MESH("SmallHouse", SmallHouse);

}  // namespace

}  // namespace city
