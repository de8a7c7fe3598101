/*
 * Brings baked scenes into a world section by section and takes them out again. LoadBaked makes
 * one entity per section, requested but not loaded, and UpdateSections then acts wherever these
 * two switches disagree. Section 0 fills a table shared by all sections of its scene, through
 * which the others find its entities. Loaded entities are stamped with scene and section, and
 * Unload finds them by that stamp.
 */
#include "engine/baking/Sections.h"

#include "engine/entities/Query.h"
#include "engine/entities/System.h"

namespace engine {
namespace {

// What a section's entity needs to load its section.
struct SectionSource {
    std::shared_ptr<const BakedScene> Baked;  // none once section 0 is there, which stays
    int Part = 0;
    // Who each baked entity of section 0 is in this world, by its index. The other sections refer to them.
    std::shared_ptr<std::vector<Entity>> Main;
};

void Load(EntityManager& world, Entity section) {
    // This copy keeps the baked scene alive while `baked` points into it, since the component's
    // own pointer may be reset below.
    const SectionSource source = world.Get<SectionSource>(section);
    const SceneSectionData data = world.Get<SceneSectionData>(section);
    const std::vector<Entity>& baked = source.Baked->Parts()[source.Part].Entities;
    std::vector<Entity>& main = *source.Main;
    // References that the table doesn't cover become Entity(). While section 0 itself loads, the
    // table is still empty.
    const std::vector<Entity> made = world.CopyFrom(source.Baked->Entities(), baked, [&](Entity other) {
        return static_cast<size_t>(other.Index) < main.size() ? main[other.Index] : Entity();
    });
    for (const Entity entity : made) world.Set(entity, SceneSection{.Scene = data.Scene, .Section = data.Section});

    if (data.Section == 0) {
        const bool hasOthers = source.Baked->Parts().size() > 1;
        // Takes the last entity to have the highest index, so the part's list must be in ascending
        // order. Indices 2, 5 and 9 give a table of 10, whose unused places hold Entity().
        if (hasOthers && !baked.empty()) main.resize(baked.back().Index + 1);
        for (size_t i = 0; hasOthers && i < made.size(); ++i) main[baked[i].Index] = made[i];
        // From now on Leaving passes over this section, even with its request off. The other
        // sections hold pointers of their own.
        world.Edit<SectionSource>(section).Baked = nullptr;
    }
    world.Switch<SectionLoaded>(section, true);
}

// Those whose request is off, and that can come back.
std::vector<Entity> Leaving(EntityManager& world) {
    Query<Off<SectionRequest>, On<SectionLoaded>, On<SceneSectionData>> leaving(world);
    std::vector<Entity> sections = leaving.Snapshot();
    std::erase_if(sections, [&](Entity section) { return !world.Get<SectionSource>(section).Baked; });
    return sections;
}

// One pass over all stamped entities serves all leaving sections together. Sections that were not
// loaded do no harm here, as no entity bears their stamp.
void Unload(EntityManager& world, std::span<const Entity> sections) {
    std::vector<SceneSection> leaving;
    for (const Entity section : sections) {
        const SceneSectionData data = world.Get<SceneSectionData>(section);
        leaving.push_back({.Scene = data.Scene, .Section = data.Section});
        // The entities in the table are about to be destroyed, so nothing may be resolved through
        // it any more.
        if (data.Section == 0) world.Get<SectionSource>(section).Main->clear();
        world.Switch<SectionLoaded>(section, false);
    }
    // The binary search below needs this order.
    std::ranges::sort(leaving);

    std::vector<Entity> members;
    Query<const SceneSection, IncludeTemplates> all(world);
    all.Each([&](Entity entity, const SceneSection& section) {
        if (std::ranges::binary_search(leaving, section)) members.push_back(entity);
    });
    world.Destroy(members);
}

}  // namespace

// The first point sets both corners. Comparing with NaN is always false, so min and max alone
// could not be relied on to replace it.
void Bounds::Include(const Vec3& point) {
    if (!IsDefined()) {
        Min = Max = point;
        return;
    }
    Min = glm::min(Min, point);
    Max = glm::max(Max, point);
}

// Points on the faces count as inside. Undefined bounds contain nothing, because each comparison
// with NaN fails.
bool Bounds::Contains(const Vec3& point) const {
    return point.x >= Min.x && point.y >= Min.y && point.z >= Min.z && point.x <= Max.x && point.y <= Max.y && point.z <= Max.z;
}

int LoadBaked(EntityManager& world, std::shared_ptr<const BakedScene> scene) {
    int number = 1;
    Query<const SceneSectionData> others(world);
    // One above the highest number present: beside scenes 1 and 3 the new one is 4. Numbers start
    // at 1, so the default 0 in SceneSection matches no loaded scene.
    others.Each([&](const SceneSectionData& other) { number = std::max(number, other.Scene + 1); });

    const auto main = std::make_shared<std::vector<Entity>>();
    for (size_t i = 0; i < scene->Parts().size(); ++i) {
        const BakedScene::Part& part = scene->Parts()[i];
        const Entity section = world.CopyFrom(scene->Entities(), {&part.Carrier, 1}).front();
        world.Add(section, SceneSectionData{.Scene = number, .Section = part.Section, .Box = part.Box});
        world.Add(section, SectionSource{.Baked = scene, .Part = static_cast<int>(i), .Main = main});
        world.Add<SectionRequest>(section);
        world.Add<SectionLoaded>(section);
        // Off at first, or UpdateSections would take the section for loaded and skip it.
        world.Switch<SectionLoaded>(section, false);
    }
    return number;
}

void UnloadBaked(EntityManager& world, int scene) {
    Query<const SceneSectionData> sections(world);
    std::vector<Entity> leaving = sections.Snapshot();
    std::erase_if(leaving, [&](Entity section) { return world.Get<SceneSectionData>(section).Scene != scene; });
    // The contents go first, since Unload reads the section entities that the next line destroys.
    Unload(world, leaving);
    world.Destroy(leaving);
}

void UpdateSections(EntityManager& world) {
    if (const std::vector<Entity> leaving = Leaving(world); !leaving.empty()) Unload(world, leaving);
    // Section 0 comes first: the others refer to it.
    Query<On<SectionRequest>, Off<SectionLoaded>, On<SceneSectionData>> coming(world);
    // Load flips the switch that this query selects by, so the loop runs over a snapshot.
    const std::vector<Entity> sections = coming.Snapshot();
    for (const bool main : {true, false}) {
        for (const Entity section : sections)
            if ((world.Get<SceneSectionData>(section).Section == 0) == main) Load(world, section);
    }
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
