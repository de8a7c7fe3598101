#include "city/core/CopyTransform.h"
#include "city/core/Groups.h"
#include "city/player/Aiming.h"
#include "engine/baking/Baker.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/render/Marks.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(CrossHair) {}
COMPONENT(CrossHairCreator) { field("crossHairPrefab", &CrossHairCreator::crossHairPrefab); }
COMPONENT(PlayerTargetAuthoring) {
    field("ScaleRadius", &PlayerTargetAuthoring::ScaleRadius)
        .Range(0, 100)
        .Help("The size of the crosshair while it marks this target");
}
BAKER(PlayerTargetAuthoring) { baker.Add(baker.Self(Place::Moving), PlayerTargetComponent{authoring.ScaleRadius}); }

// Four arcs and a dot, seen from above. `rim` makes all of it larger.
static void AddCrossHair(MeshBuilder& build, float rim) {
    constexpr float Inner = 0.34f, Outer = 0.45f, Dot = 0.07f;
    constexpr float Arc = Pi / 3;  // the rest of each quarter is a gap
    constexpr int Steps = 12;      // of one arc
    const auto at = [](float angle, float radius) { return Vec3(std::sin(angle) * radius, 0, std::cos(angle) * radius); };
    const float length = Arc + 2 * rim / Inner;
    for (int quarter = 0; quarter < 4; ++quarter) {
        const float begin = (static_cast<float>(quarter) + 0.5f) * Pi / 2 - length / 2;
        for (int step = 0; step < Steps; ++step) {
            const float from = begin + length * static_cast<float>(step) / Steps, to = from + length / Steps;
            build.Quad(at(from, Inner - rim), at(from, Outer + rim), at(to, Outer + rim), at(to, Inner - rim));
        }
    }
    std::vector<Vec2> dot;
    for (int i = 0; i < Steps; ++i) {
        const Vec3 point = at(2 * Pi * static_cast<float>(i) / Steps, Dot + rim);
        dot.emplace_back(point.x, point.z);
    }
    build.Floor(dot, 0);
}

static Mesh RimmedCrossHair() {
    MeshBuilder build;
    build.SetColor(Rgb(0x161B22));
    AddCrossHair(build, /*rim=*/0.045f);
    build.SetColor(Rgb(0xF2C230), Surface::Lamp);
    AddCrossHair(build, /*rim=*/0);
    return build.Take(MarkDecal);
}
MESH("CrossHair", RimmedCrossHair);

CrossHair* CrossHairCreator::Create() {
    if (!crossHairPrefab) return nullptr;
    CrossHair& shown = GetStage().Copy(*crossHairPrefab, &Owner());
    shown.Owner().SetPositionAndRotation(CrossHairComponent::OutOfSight, Identity);

    EntityManager& entities = World::Default().Entities();
    entity_ = entities.Create(LocalToWorld(), LocalTransform(), CrossHairComponent(), CrossHairUpdateScaleTag(),
                              CopyTransformToSceneObject());
    entities.Switch<CrossHairUpdateScaleTag>(entity_, false);
    AttachAtObject(entities, entity_, shown.Owner());
    return &shown;
}

void CrossHairCreator::OnDestroy() {
    World* world = World::FindDefault();
    if (world && world->Entities().Exists(entity_)) world->Entities().Destroy(entity_);
}

struct CrossHairScaleSystem : System {
    Query<CrossHairComponent, const SceneObjectLink, Touch<CrossHairUpdateScaleTag>, On<CrossHairUpdateScaleTag>> changed_{
        Required};

    void OnUpdate() override {
        changed_.Each([](CrossHairComponent& crossHair, const SceneObjectLink& link, Touch<CrossHairUpdateScaleTag> tag) {
            crossHair.CurrentScale = crossHair.TargetScale;
            if (link.Object) link.Object->SetLocalScale(Vec3(crossHair.CurrentScale));
            tag.Switch(false);
        });
    }
};
SYSTEM(CrossHairScaleSystem).In<StructuralSystemGroup>();

}  // namespace city
