/*
 * Fills a field with rows of animated people, either as scene objects with bones or as entities
 * with crowd skins, and lets a panel change them while the scene runs. The panel turns changes of
 * its items into events, which the spawner hears from OnStart on. A new rig type or a change of
 * the random looks is written to the settings and replaces everybody at once, while a new count
 * waits in sliderCount_ for the update button. Spawning works out the places first and then hands
 * them to one of two ways of making people. Both append to a list of their own, and cleaning takes
 * from the ends of these lists.
 */
#include "city/demos/crowds/PedestrianAnimationTestSpawner.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/crowd/PedestrianSkins.h"
#include "city/player/FPSDisplay.h"
#include "city/start/ConfigItems.h"
#include "city/start/SceneService.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// The words stand in the order of the enum's values: 0 is "Bones", 1 is "CrowdSkins". The array is
// static because the span that is returned points into it.
std::span<const std::string_view> ChoicesOf(PedestrianAnimationTestSpawner::NpcRigType) {
    static constexpr std::string_view Names[] = {"Bones", "CrowdSkins"};
    return Names;
}

COMPONENT(PedestrianAnimationTestSpawner) {
    using T = PedestrianAnimationTestSpawner;
    field("animationStressView", &T::animationStressView);
    field("pedestrianSkins", &T::pedestrianSkins);
    field("fpsDisplay", &T::fpsDisplay);
    field("spawnPoint", &T::spawnPoint).Help("The middle of the first row; none: the origin");
    field("pedestrianTestAnimationSpawnerConfig", &T::pedestrianTestAnimationSpawnerConfig);
}
ASSET(PedestrianTestAnimationSpawnerConfig) {
    using T = PedestrianTestAnimationSpawnerConfig;
    field("npcRigType", &T::npcRigType)
        .Label("Shown by")
        .Help("Scene objects with bones, or skins that the graphics card moves");
    // Each rig type has its own count and its own upper end, and ShowIf shows the pair that
    // belongs to the chosen type.
    field("spawnCountHybrid", &T::spawnCountHybrid)
        .Range(0, 10000)
        .Label("People")
        .Help("When the scene opens")
        .ShowIf(&T::HybridSkin);
    field("spawnCountGPU", &T::spawnCountGPU).Range(0, 200000).Label("People").Help("When the scene opens").ShowIf(&T::GPUSkin);
    field("spawnCountMaxHybrid", &T::spawnCountMaxHybrid)
        .Range(0, 10000)
        .Label("Most people")
        .Help("Where the slider ends in the scene")
        .ShowIf(&T::HybridSkin);
    field("spawnCountMaxGPU", &T::spawnCountMaxGPU)
        .Range(0, 200000)
        .Label("Most people")
        .Help("Where the slider ends in the scene")
        .ShowIf(&T::GPUSkin);
    field("randomizeSkin", &T::randomizeSkin).Label("Different people").Help("Otherwise all look the same");
    // The range must not reach 0, since Places divides by this number.
    field("objectInRowCount", &T::objectInRowCount).Range(1, 1000).Label("People in a row").Help("Side by side");
    field("spawnOffset", &T::spawnOffset).Range(0.02, 10).Unit("m").Label("Distance").Help("Between two neighbours");
    // The value also serves as a number: SpawnEntities takes it as the clip, and SpawnRigs as the
    // index into its gaits.
    field("animationType", &T::animationType).Label("They are").Help("On the spot");
}
COMPONENT(AnimationStressView) {}

// The panel

SCREEN(AnimationStressView) {
    using Spawner = PedestrianAnimationTestSpawner;
    const ui::Box corner = screen.Corner(ui::Corner::TopRight);
    corner.Get<ui::Rect>().maxSize.x = ui::Theme::Current().narrowestPage;  // rows of settings need more than a corner has
    const ui::Box plate = corner.Plate();
    // The items are kept in the view, because OnCreate listens to them and Initialize sets them.
    // They have to exist before either runs.
    self.configEnumValueItem = ConfigEnumValueUIItem::AddTo(
        plate, "Shown by", engine::detail::ChoicesOfEnum<Spawner::NpcRigType>(), ui::Caption::Short);
    self.configSliderValueItem = ConfigSliderValueUIItem::AddTo(plate, "People", {.WholeNumbers = true}, ui::Caption::Short);
    self.configBoolValueUIItem = ConfigBoolValueUIItem::AddTo(plate, "Different people", ui::Caption::Short);
    const ui::Box buttons = plate.Row();
    self.exitButton = buttons.Button("Menu", "menu");
    buttons.Spacer();
    self.updateButton = buttons.MainButton("Update");
}

// Passes on what happens to the items as events of the view, in the types of the spawner: the
// index becomes a rig type and the slider's float a whole number. The spawner thus needs to know
// nothing of the items.
void AnimationStressView::OnCreate() {
    configEnumValueItem->Changed.Add(
        this, [this](int rigType) { OnNpcTypeChanged(PedestrianAnimationTestSpawner::NpcRigType(rigType)); });
    configSliderValueItem->Changed.Add(this, [this](float count) { OnCountChanged(static_cast<int>(count)); });
    configBoolValueUIItem->Changed.Add(this, [this](bool randomize) { OnRandomizeChanged(randomize); });
    updateButton->Clicked.Add(this, [this] { OnUpdateClick(); });
    exitButton->Clicked.Add(this, [this] { OnExitClick(); });
    // There is nothing to update until the slider has been moved.
    SetInteractableState(false);
}

void AnimationStressView::SetInteractableState(bool isInteractable) { updateButton->interactable = isInteractable; }
void AnimationStressView::Initialize(PedestrianAnimationTestSpawner::NpcRigType rigType) {
    configEnumValueItem->SetValue(static_cast<int>(rigType));
}
void AnimationStressView::Initialize(int count, int maxValue) {
    // The range comes before the value, so that the count meets its own limits: 100000 people
    // would not fit a slider that still ends at 10000.
    configSliderValueItem->SetRange({.Max = static_cast<float>(maxValue), .WholeNumbers = true});
    configSliderValueItem->SetValue(static_cast<float>(count));
}
void AnimationStressView::Initialize(bool randomize) { configBoolValueUIItem->SetValue(randomize); }

// The people

int PedestrianAnimationTestSpawner::SpawnCount() const {
    const auto& config = *pedestrianTestAnimationSpawnerConfig;
    return config.GPUSkin() ? config.spawnCountGPU : config.spawnCountHybrid;
}

int PedestrianAnimationTestSpawner::MaxCount() const {
    const auto& config = *pedestrianTestAnimationSpawnerConfig;
    return config.GPUSkin() ? config.spawnCountMaxGPU : config.spawnCountMaxHybrid;
}

// Zero means that nobody can be made, and Spawn refuses on it. The crowd is checked first, because
// both branches ask for parts of it.
int PedestrianAnimationTestSpawner::SkinCount() const {
    if (!pedestrianSkins->crowd) return 0;
    const bool isCrowd = pedestrianTestAnimationSpawnerConfig->GPUSkin();
    return isCrowd ? pedestrianSkins->CrowdSkins()->SkinCount() : pedestrianSkins->Rigs()->SkinCount();
}

// The panel is connected before the first people appear, since Spawn already writes their count
// into it.
void PedestrianAnimationTestSpawner::OnStart() {
    ListenToView();
    // Asks for the crowd skins even when the settings begin with bones, so that a later switch in
    // the panel finds the systems there.
    if (SkinCount() > 0)
        CreateSkinSystems({.RigType = city::NpcRigType::PureGPU, .ForceCleanSimulation = true}, *pedestrianSkins);
    Spawn();
}

void PedestrianAnimationTestSpawner::ListenToView() {
    AnimationStressView& view = *animationStressView;
    // The handlers below keep this reference. InjectConfig therefore has to come before OnStart,
    // or they would go on writing to the earlier settings.
    PedestrianTestAnimationSpawnerConfig& config = *pedestrianTestAnimationSpawnerConfig;
    // These first values go in before the handlers are added, so that showing them does not
    // replace anybody.
    view.Initialize(config.npcRigType);
    view.Initialize(config.randomizeSkin);
    view.OnNpcTypeChanged.Add(this, [this, &config](NpcRigType rigType) {
        // Choosing the type that is already shown must not rebuild the whole field.
        if (config.npcRigType == rigType) return;
        config.npcRigType = rigType;
        Respawn();
    });
    view.OnRandomizeChanged.Add(this, [this, &config](bool randomize) {
        config.randomizeSkin = randomize;
        Respawn();
    });
    // Moving the slider makes nobody yet. It would otherwise spawn and destroy people all the way
    // along.
    view.OnCountChanged.Add(this, [this, &view](int count) {
        sliderCount_ = count;
        view.SetInteractableState(true);
    });
    view.OnUpdateClick.Add(this, [this] { Update(); });
    view.OnExitClick.Add(this, [] { SceneService::LeaveToMenu(); });
}

// Settings of another type are passed over, and the present ones stay.
void PedestrianAnimationTestSpawner::InjectConfig(SettingsAsset& config) {
    if (auto* own = dynamic_cast<PedestrianTestAnimationSpawnerConfig*>(&config)) pedestrianTestAnimationSpawnerConfig = own;
}

// Makes or removes just the difference. With 1000 people and the slider at 1500, Spawn(1000, 500)
// goes on from place 1000; with the slider at 800, CleanScene(200) takes the last 200. With no
// difference CleanScene(0) removes nobody.
void PedestrianAnimationTestSpawner::Update() {
    animationStressView->SetInteractableState(false);
    const int more = sliderCount_ - CurrentCount();
    if (more > 0) Spawn(CurrentCount(), more);
    else CleanScene(-more);
}

// Goes back to the count in the settings, not to that of the slider. The rig type may already be
// the new one when CleanScene runs, which is why CleanScene looks at both lists instead of asking
// the settings.
void PedestrianAnimationTestSpawner::Respawn() {
    CleanScene();
    Spawn();
}

// startIndex is the number of the first new place, so people who are added continue the last row.
// Without skins it logs an error and changes nothing.
void PedestrianAnimationTestSpawner::Spawn(int startIndex, int spawnCount) {
    if (SkinCount() == 0) return Log::Error("{}: nobody can appear. Give its PedestrianSkins a crowd with people.", Name());
    const std::vector<Place> places = Places(startIndex, spawnCount);
    pedestrianTestAnimationSpawnerConfig->GPUSkin() ? SpawnEntities(places) : SpawnRigs(places);
    // The slider then shows how many really stand there, with the upper end for the present rig
    // type.
    sliderCount_ = CurrentCount();
    animationStressView->Initialize(sliderCount_, MaxCount());
    if (fpsDisplay) {
        fpsDisplay->ResetWithDelay(/*delayDuration=*/0.2f, /*enableAfterReset=*/true, [this] { return CurrentCount() == 0; });
    }
}

// Place 31 with 30 in a row has column 1 - 15 = -14 and row 1, so at a distance of 1 it lies 14 to
// the left of the first place and 1 behind it. Columns run from -15 to 14. Needs at least one
// skin, which Spawn has checked.
std::vector<PedestrianAnimationTestSpawner::Place> PedestrianAnimationTestSpawner::Places(int startIndex, int spawnCount) {
    const auto& config = *pedestrianTestAnimationSpawnerConfig;
    const Vec3 first = Flat(spawnPoint ? spawnPoint->Position() : Zero);
    const int inARow = config.objectInRowCount, skins = SkinCount();
    std::vector<Place> places;
    for (int i = startIndex; i < startIndex + spawnCount; ++i) {
        const float column = static_cast<float>(i % inARow) - static_cast<float>(inARow) * 0.5f;
        const auto row = static_cast<float>(i / inARow);
        // The generator is not set back between calls, so a respawn draws other people. Without
        // random looks everybody gets skin 0.
        places.push_back(
            {config.randomizeSkin ? random_.NextInt(0, skins) : 0, first + Vec3(column, 0, -row) * config.spawnOffset});
    }
    return places;
}

void PedestrianAnimationTestSpawner::SpawnEntities(const std::vector<Place>& places) {
    // The whole set of parts is there from the moment of creation. The loop below then fills in
    // values and adds no components, which matters with 100000 entities.
    static const ComponentSet Parts =
        ComponentSet::Of<LocalTransform, LocalToWorld, MeshReference, GPUSkinTag, HasSkinTag, DisableUnloadSkinTag,
                         UpdateSkinTag, SkinUpdateComponent, SkinAnimatorData, AnimationTransitionData, ShaderPlaybackTime,
                         ShaderTargetPlaybackTime, ShaderTransitionTime, ShaderTargetFrameStepInvData,
                         ShaderTargetFrameOffsetData>();
    const int clip = static_cast<int>(pedestrianTestAnimationSpawnerConfig->animationType);
    const CrowdSkinFactory& skins = *pedestrianSkins->CrowdSkins();
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    std::vector<Entity> made(places.size());
    entities.CreateMany(Parts, made);
    for (size_t i = 0; i < made.size(); ++i) {
        const auto& [skin, position] = places[i];
        entities.Set(made[i], LocalTransform{position});
        entities.Set(made[i], SkinAnimatorData{.SkinIndex = skin});
        // The hash is looked up by skin and clip together, so it has to be the same skin that
        // SkinAnimatorData gets.
        entities.Set(made[i], SkinUpdateComponent{.NewAnimationHash = skins.GetSavedAnimationHash(skin, clip)});
    }
    // New people go to the end, since CleanScene counts on the newest being last.
    pureEntities_.insert(pureEntities_.end(), made.begin(), made.end());
}

void PedestrianAnimationTestSpawner::SpawnRigs(const std::vector<Place>& places) {
    // In the order of PedestrianAnimationType: Idle gives 0, Walking 0.3 and Running 1. Another
    // type would need another entry here.
    constexpr float Gaits[] = {0, 0.3f, 1};  // where the controller has standing, walking and running
    const float gait = Gaits[static_cast<int>(pedestrianTestAnimationSpawnerConfig->animationType)];
    for (const auto& [skin, position] : places) {
        SceneObject& person = GetStage().Copy(*pedestrianSkins->Rigs()->GetEntry(skin)->Skin, &Owner());
        person.SetPositionAndRotation(position, Identity);
        // The name has to match the parameter of the controller. A person without an Animator is
        // still placed and counted.
        if (auto* animator = person.Get<Animator>()) animator->SetFloat("yInput", gait);
        hybridEntities_.emplace_back(person);
    }
}

// Takes cleanCount from the end of both lists, which works because one of them is empty. The count
// must not be negative: the cast below would turn it into a huge number and remove all entities.
void PedestrianAnimationTestSpawner::CleanScene(int cleanCount) {
    for (int i = 0; i < cleanCount && !hybridEntities_.empty(); ++i) {
        Destroy(hybridEntities_.back().Get());
        hybridEntities_.pop_back();
    }
    World* world = World::FindDefault();
    // Without a world no entities can be destroyed, and their list stays as it is. The scene
    // objects have gone before, as they do not need one.
    if (!world) return;
    // With 100000 entities and a count of 20000, 80000 are left and the span from there on is
    // destroyed. The minimum keeps the unsigned difference from wrapping when more are asked for
    // than there are.
    const size_t left = pureEntities_.size() - std::min(pureEntities_.size(), static_cast<size_t>(cleanCount));
    world->Entities().Destroy(std::span(pureEntities_).subspan(left));
    pureEntities_.resize(left);
}

}  // namespace city
