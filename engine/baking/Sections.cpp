#include "engine/baking/Sections.h"

#include "engine/entities/Query.h"
#include "engine/entities/System.h"

namespace engine {
namespace {

// What a section's entity needs to load its section.
struct SectionSource {
    std::shared_ptr<const BakedScene> Baked;
    int Part = 0;
    // Of section 0 only: who each baked entity is in this world, by its index. The others refer to them.
    std::vector<Entity> Living;
};

Entity MainSection(EntityManager& world, int scene) {
    Query<const SceneSectionData> sections(world);
    Entity found;
    sections.Each([&](Entity entity, const SceneSectionData& data) {
        if (data.Scene == scene && data.Section == 0) found = entity;
    });
    return found;
}

void Load(EntityManager& world, Entity section) {
    const SectionSource source = world.Get<SectionSource>(section);
    const SceneSectionData data = world.Get<SceneSectionData>(section);
    const BakedScene::Part& part = source.Baked->Parts()[source.Part];

    std::vector<Entity> living;
    if (data.Section != 0)
        if (const auto* main = world.TryGet<SectionSource>(MainSection(world, data.Scene))) living = main->Living;
    const std::vector<Entity> made = world.CopyFrom(source.Baked->Entities(), part.Entities, [&](Entity baked) {
        return static_cast<size_t>(baked.Index) < living.size() ? living[baked.Index] : Entity();
    });
    for (const Entity entity : made) world.Add(entity, SceneSection{.Scene = data.Scene, .Section = data.Section});

    if (data.Section == 0 && source.Baked->Parts().size() > 1) {
        std::vector<Entity>& counterparts = world.Edit<SectionSource>(section).Living;
        for (size_t i = 0; i < made.size(); ++i) {
            const auto index = static_cast<size_t>(part.Entities[i].Index);
            if (index >= counterparts.size()) counterparts.resize(index + 1);
            counterparts[index] = made[i];
        }
    }
    world.Switch<SectionLoaded>(section, true);
}

void Unload(EntityManager& world, Entity section) {
    const SceneSectionData data = world.Get<SceneSectionData>(section);
    Query<const SceneSection, IncludeTemplates> members(world);
    members.Filter(SceneSection{.Scene = data.Scene, .Section = data.Section});
    world.Destroy(members.Snapshot());
    if (data.Section == 0) world.Edit<SectionSource>(section).Living.clear();
    world.Switch<SectionLoaded>(section, false);
}

}  // namespace

void Bounds::Include(const Vec3& point) {
    if (!IsDefined()) {
        Min = Max = point;
        return;
    }
    Min = glm::min(Min, point);
    Max = glm::max(Max, point);
}

bool Bounds::Contains(const Vec3& point) const {
    return point.x >= Min.x && point.y >= Min.y && point.z >= Min.z && point.x <= Max.x && point.y <= Max.y && point.z <= Max.z;
}

int LoadBaked(EntityManager& world, std::shared_ptr<const BakedScene> scene) {
    int number = 1;
    Query<const SceneSectionData> others(world);
    others.Each([&](const SceneSectionData& other) { number = std::max(number, other.Scene + 1); });

    for (size_t i = 0; i < scene->Parts().size(); ++i) {
        const BakedScene::Part& part = scene->Parts()[i];
        const Entity section = world.CopyFrom(scene->Entities(), {&part.Carrier, 1}).front();
        world.Add(section, SceneSectionData{.Scene = number, .Section = part.Section, .Box = part.Box});
        world.Add(section, SectionSource{.Baked = scene, .Part = static_cast<int>(i)});
        world.Add<SectionRequest>(section);
        world.Add<SectionLoaded>(section);
        world.Switch<SectionLoaded>(section, false);
    }
    return number;
}

void UnloadBaked(EntityManager& world, int scene) {
    Query<const SceneSectionData> sections(world);
    for (const Entity section : sections.Snapshot()) {
        if (world.Get<SceneSectionData>(section).Scene != scene) continue;
        if (world.IsOn<SectionLoaded>(section)) Unload(world, section);
        world.Destroy(section);
    }
}

void UpdateSections(EntityManager& world) {
    Query<Off<SectionRequest>, On<SectionLoaded>, const SceneSectionData> leaving(world);
    for (const Entity section : leaving.Snapshot()) Unload(world, section);
    // Section 0 comes first: the others refer to it.
    Query<On<SectionRequest>, Off<SectionLoaded>, const SceneSectionData> coming(world);
    const std::vector<Entity> sections = coming.Snapshot();
    for (const bool main : {true, false})
        for (const Entity section : sections)
            if ((world.Get<SceneSectionData>(section).Section == 0) == main) Load(world, section);
}

struct SceneSectionSystem : System {
    Query<Off<SectionRequest>, On<SectionLoaded>> leaving_;
    Query<On<SectionRequest>, Off<SectionLoaded>> coming_;

    void OnUpdate() override {
        if (!leaving_.IsEmpty() || !coming_.IsEmpty()) UpdateSections(Entities());
    }
};
SYSTEM(SceneSectionSystem).In<InitializationPhase>().WithWorld();

}  // namespace engine
