#pragma once

#include "city/core/CullComponents.h"
#include "city/core/SystemBases.h"
#include "city/graph/Components.h"
#include "city/pedestrians/Configs.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Event.h"

namespace city {

// Keeps as many people in the city as its settings say. The first ones appear all at once and everywhere, later ones out of
// sight, or at nodes that allow it in view: doors. Every world has it, switched off until it is launched.
struct PedestrianEntitySpawnerSystem : EndInitSystemBase {
    bool ForceDisable = false;  // nobody appears
    int ForceSpawnCount = 0;    // so many appear in the next frame, however many there are
    bool IsInitialized = false;
    bool InitialSpawned = false;
    Event<> OnInitialized;  // at the end of the launch

    void Launch();
    // These come at the end of the initialization phase. Without a node, each starts at any that is permitted.
    void Spawn(int count, Entity startNode = {});
    void Clear();  // everybody goes, and others come in their place

private:
    template <typename... Terms>
    using Nodes = Query<On<NodeSettingsComponent, NodeConnectionDataElement, NodeCapacityComponent, LocalToWorld>,
                        Absent<CustomSpawnerTag>, Terms...>;

    void OnCreate() override { Enabled = false; }
    void OnUpdate() override;
    void SpawnAt(std::vector<Entity> nodes, CommandBuffer& commands, int count, Entity startNode);
    std::vector<Entity> PermittedNodes() const;
    int MostPeople(const PedestrianSpawnSettings& settings) const;
    int CountMissing(const PedestrianSpawnSettings& settings) const;
    void PlanNextSpawn(const PedestrianSpawnSettings& settings);

    Nodes<NotOn<CulledEventTag>> livingNodes_;
    Nodes<NotOn<CulledEventTag>, Any<NodeCanSpawnInVisionTag, InPermittedRangeTag>> closeNodes_;
    Nodes<NotOn<CulledEventTag>, Any<NodeCanSpawnInVisionTag, InPermittedRangeTag, PreInitInCameraTag>> preInitNodes_;
    Query<On<DestinationComponent>, Absent<TalkAreaComponent>> people_;
    Setting<PedestrianSpawnSettingsReference> settings_;
    double nextSpawnTime_ = 0;
};

}  // namespace city
