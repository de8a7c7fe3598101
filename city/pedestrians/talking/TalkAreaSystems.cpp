// A talk area fills with groups of talkers when somebody comes near, and again once it has been culled.
#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/pedestrians/walking/NextNode.h"
#include "city/utility/BriselMathematicsExtension.h"
#include "engine/entities/World.h"

namespace city {

struct PoolNoRagdollSystem;

namespace {

Vec3 DrawCenter(const SpawnAreaComponent& area, const Vec3& position, RandomGenerator& random) {
    if (area.AreaType == PedestrianAreaShapeType::Square)
        return BriselMathematicsExtension::RandomPointInBox(position, 2 * area.AreaSize * Vec3(1, 0, 1), random);
    // Despite its name, a circle is a square with one corner at the node.
    const float x = random.NextFloat();
    random.NextFloat();
    return position + Vec3(x, 0, random.NextFloat()) * area.AreaSize;
}

}  // namespace

struct EnableSpawnAreaSystem : System {
    Query<On<SpawnAreaComponent>, Touch<NodeAreaSpawnRequestedTag>, Off<NodeAreaSpawnRequestedTag>, Off<NodeAreaSpawnedTag>,
          NotOn<CulledEventTag>, Any<InPermittedRangeTag, InViewOfCameraTag>>
        near_{Required};

    void OnUpdate() override {
        near_.Each([](Touch<NodeAreaSpawnRequestedTag> requested) { requested.Switch(true); });
    }
};
SYSTEM(EnableSpawnAreaSystem).In<EarlyEventGroup>();

struct DisableSpawnAreaSystem : System {
    Query<On<SpawnAreaComponent, CulledEventTag>, Touch<NodeAreaSpawnedTag>, On<NodeAreaSpawnedTag>> left_{Required};

    void OnUpdate() override {
        left_.Each([](Touch<NodeAreaSpawnedTag> spawned) { spawned.Switch(false); });
    }
};
SYSTEM(DisableSpawnAreaSystem).In<LateEventGroup>().After<PoolNoRagdollSystem>();

struct PedestrianSpawnTalkAreaSystem : EndInitSystemBase {
    Query<const SpawnAreaComponent, const TalkAreaSettingsComponent, const LocalToWorld, Touch<NodeAreaSpawnRequestedTag>,
          Touch<NodeAreaSpawnedTag>, On<NodeTalkAreaTag, NodeAreaSpawnRequestedTag>, Off<NodeAreaSpawnedTag>>
        areas_{Required};
    Singleton<PedestrianEntityPrefabComponent> prefab_;
    Setting<PedestrianSettingsReference> people_;

    void OnUpdate() override {
        // Until it is launched, the template is not complete.
        const auto* spawner = GetWorld().FindSystem<PedestrianEntitySpawnerSystem>();
        if (!spawner || !spawner->IsInitialized || spawner->ForceDisable) return;
        CommandBuffer& commands = GetCommandBuffer();
        areas_.Each([&](Entity node, const SpawnAreaComponent& area, const TalkAreaSettingsComponent& talk,
                        const LocalToWorld& at, Touch<NodeAreaSpawnRequestedTag> requested, Touch<NodeAreaSpawnedTag> spawned) {
            Fill(commands, node, area, talk, at.Position);
            requested.Switch(false);
            spawned.Switch(true);
        });
    }

    void Fill(CommandBuffer& commands, Entity node, const SpawnAreaComponent& area, const TalkAreaSettingsComponent& talk,
              const Vec3& position) const {
        constexpr int FewestMembers = 2, MostMembers = 4;
        const uint32_t seed = SharedRandom().NextUInt();
        const DestinationComponent destination = WayOut(node, position, seed);
        RandomGenerator random = GeneratorFrom(seed);
        const int groups = random.NextInt(area.MinSpawnCount, std::max(area.MinSpawnCount, area.MaxSpawnCount));
        for (int group = 0; group < groups; ++group) {
            const int angle = random.NextInt(0, 360);
            const Vec3 center = DrawCenter(area, position, random);
            const int members = random.NextInt(FewestMembers, MostMembers + 1);
            const double talkTime =
                talk.UnlimitedTalkTime ? 0 : static_cast<double>(random.NextFloat(talk.MinTalkTime, talk.MaxTalkTime));
            const uint32_t groupSeed = seed + static_cast<uint32_t>(group * angle) * SeedStep;
            if (PedestrianInitUtils::HasCarOn(Entities(), center, TalkPeopleSpawnHelper::GroupRadius)) continue;
            for (int member = 0; member < members; ++member) {
                const Entity person = commands.Copy(prefab_->PrefabEntity);
                const LocalTransform place =
                    TalkPeopleSpawnHelper::GetSpawnPosition(Entities(), member, angle, center, groupSeed);
                PedestrianInitUtils::Initialize(
                    commands, person, {.Place = place, .Destination = destination, .Seed = groupSeed}, *people_, member);
                PedestrianInitUtils::InitTalkState(commands, person, talk.UnlimitedTalkTime ? 0 : Time().Elapsed + talkTime);
                commands.Add<TalkAreaComponent>(person);
            }
        }
    }

    // Where they go afterwards: all to the same neighbour, or to the node itself when it has none.
    DestinationComponent WayOut(Entity area, const Vec3& position, uint32_t seed) const {
        const Entity drawn = PedestrianNodeEntityUtils::GetRandomDestinationEntity(
            Entities(), Entities().TryGet<const NodeConnectionDataElement>(area), seed, /*sumWeight=*/0);
        const auto* place = Entities().TryGet<const LocalToWorld>(drawn);
        const Entity node = place ? drawn : area;
        const Vec3 aim = place ? place->Position : position;
        return {.Value = aim, .PreviousDestination = aim, .DestinationNode = node, .PreviuosDestinationNode = node};
    }
};
SYSTEM(PedestrianSpawnTalkAreaSystem).In<SpawnerGroup>().After<PedestrianEntitySpawnerSystem>();

}  // namespace city
