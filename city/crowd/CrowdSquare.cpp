/*
 * Makes one pedestrian template and gets people by copying it. The constructor wakes a scene with
 * a camera and the skins, creates the systems for the choice, and then gives the template the
 * components for the same choice. Requests to a pedestrian are written into its components and
 * tags, and the frames that are run afterwards let the systems act on them. Entities are reached
 * through the default world, which lives as long as the square.
 */
#include "city/crowd/CrowdSquare.h"

#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/crowd/AnimatorStateExtension.h"
#include "engine/base/Random.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

namespace city {

struct PoolHybridEntitySystem;

CrowdSquare::CrowdSquare(const SkinChoice& choice, const std::function<void(CrowdRecipe&, SceneObject&)>& furnish) {
    World& world = World::CreateDefault();
    SceneObject& root = stage_.CreateTemplate("Square");
    camera_ = stage_.Create("Camera", &root).Add<SceneCamera>();
    camera_->Owner().SetTag("MainCamera");
    camera_->Owner().SetPosition({0, 1.6f, -8});
    // The recipe must be changed before AddPedestrianSkins, which loads it by the same path and
    // builds the skins at once.
    if (furnish) furnish(*Ref(Assets::Load<CrowdRecipe>("People/Crowd/PassersBy")), root);
    skins_ = AddPedestrianSkins(root);
    SceneObject* roots[] = {&root};
    stage_.Wake(stage_.CreateScene("Square"), roots);

    world.CreateSystem<PoolHybridEntitySystem>();
    CreateSkinSystems(choice, *skins_);
    template_ = Entities().Create(TemplateTag(), LocalTransform(), LocalToWorld(), PedestrianCommonSettings(), StateComponent(),
                                  DestinationComponent());
    Entities().Add(template_, ComponentSet::Of<CullStateComponent, InViewOfCameraTag, InPermittedRangeTag, CulledEventTag>());
    Entities().Switch<CulledEventTag>(template_, false);
    SetInView(template_, true);
    PoolEntityUtils::AddPoolComponents(Entities(), template_);
    AddSkinComponents(Entities(), template_, choice);
}

// The body runs before the members are destroyed, so the world goes while the stage still exists.
CrowdSquare::~CrowdSquare() { World::DisposeDefault(); }

EntityManager& CrowdSquare::Entities() const { return World::Default().Entities(); }

float CrowdSquare::Now() const { return static_cast<float>(World::Default().Time().Elapsed); }

Entity CrowdSquare::Add(int skinIndex, const Vec3& position, MovementState movement, float heading) {
    const Entity pedestrian = Entities().Copy(template_);
    Entities().Set(pedestrian, LocalTransform{position, AngleAxis(heading, Up)});
    Entities().Set(pedestrian, LocalToWorld{position, AngleAxis(heading, Up)});
    Entities().Edit<PedestrianCommonSettings>(pedestrian).SkinIndex = skinIndex;
    // SkinAnimatorData is there only if the choice includes crowd skins.
    if (auto* skin = Entities().TryEdit<SkinAnimatorData>(pedestrian)) skin->SkinIndex = skinIndex;
    SetMovement(pedestrian, movement);
    return pedestrian;
}

std::vector<Entity> CrowdSquare::AddGrid(int count, int inARow, float spacing) {
    RandomGenerator random = RandomGenerator::FromIndex(0);
    std::vector<Entity> people;
    // With 5 in a row and a spacing of 2, person 7 has x = 7 % 5 - 5 / 2 = 0 and z = 7 / 5 = 1,
    // and so stands near (0, 0, 2), up to 0.6 off along either axis. inARow must not be 0. The
    // generator starts from a fixed index, so the same arguments give the same grid again.
    for (int i = 0; i < count; ++i) {
        const float x = static_cast<float>(i % inARow - inARow / 2) + random.NextFloat(-0.3f, 0.3f);
        const float z = static_cast<float>(i / inARow) + random.NextFloat(-0.3f, 0.3f);
        const int skin = random.NextInt(0, skins_->CrowdSkins()->SkinCount());
        people.push_back(Add(skin, Vec3(x, 0, z) * spacing, MovementState::Walking, random.NextFloat(0, 360)));
    }
    return people;
}

void CrowdSquare::SetInView(Entity pedestrian, bool isInView) const {
    Entities().Edit<CullStateComponent>(pedestrian).State = isInView ? CullState::InViewOfCamera : CullState::CloseToCamera;
    Entities().Switch<InViewOfCameraTag>(pedestrian, isInView);
    Entities().Switch<InPermittedRangeTag>(pedestrian, !isInView);
}

void CrowdSquare::SetMovement(Entity pedestrian, MovementState movement) const {
    Entities().Edit<StateComponent>(pedestrian).MovementState = movement;
    Entities().Switch<MovementStateChangedEventTag>(pedestrian, true);
}

void CrowdSquare::SetCustomState(Entity pedestrian, AnimationState state) const {
    using namespace AnimatorStateExtension;
    CommandBuffer commands(Entities());
    AnimationStateComponent& animation = Entities().Edit<AnimationStateComponent>(pedestrian);
    // A custom state that is already on is changed, not entered a second time. Play carries out
    // what was recorded before the function returns.
    if (state == AnimationState::Default) RemoveCustomAnimator(commands, pedestrian);
    else if (Entities().IsOn<CustomAnimatorStateTag>(pedestrian)) ChangeAnimatorState(commands, pedestrian, animation, state);
    else AddCustomAnimatorState(commands, pedestrian, animation, state);
    commands.Play();
}

void CrowdSquare::Run(float seconds) {
    // One second gives 50 frames, while 0.009 seconds are 0.45 of a frame and run none. The
    // divisor must equal the default step of Frame.
    for (int frame = 0; frame < std::lround(seconds / 0.02f); ++frame) Frame();
}

const MeshList& CrowdSquare::Look() {
    // The next call refills the same list, so whoever compares two looks must copy the first.
    view_.Fill(list_, {.Eyes = camera_->View()}, DrawnScene::Of(stage_));
    return list_;
}

}  // namespace city
