#pragma once

#include "city/graph/Components.h"
#include "city/pedestrians/ConfigAuthorings.h"
#include "city/pedestrians/PedestrianAuthoring.h"
#include "city/pedestrians/PedestrianGlobalInitializer.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/vehicles/CarComponents.h"
#include "engine/entities/World.h"

namespace city {

// A few nodes placed by hand and the people between them, for tests of how people behave. All settings have their defaults
// unless `change` says otherwise, and all systems of pedestrians run that these ask for; nobody is drawn. It is the default
// world.
//
//     TestStreet street;
//     const Entity west = street.Node({0, 0, 0}), east = street.Node({20, 0, 0});
//     street.Join(west, east);
//     const Entity person = street.Person(west, east);
//     street.Run(5);
//     EXPECT_GT(street.Position(person).x, 6);
class TestStreet {
public:
    using Change = std::function<void(GeneralSettingDataSimulation&, PedestrianSettingsConfig&)>;

    explicit TestStreet(const Change& change = {}) {
        GeneralSettingDataSimulation settings;
        PedestrianSettingsConfig people;
        people.pedestrianRigType = NpcRigType::PureGPU;
        if (change) change(settings, people);
        Config<GeneralCoreSettingsDataReference>(GeneralCoreSettingsData(settings));
        Config<CommonGeneralSettingsReference>(CommonGeneralSettingsData(settings));
        Config<PedestrianGeneralSettingsReference>(PedestrianGeneralSettingsData(settings));
        Config<PedestrianSettingsReference>(people.CreateSettings(settings.healthSystemSupport, /*skinCount=*/24));
        Config<MiscConversionSettingsReference>(people.CreateConversionSettings());
        Config<DestinationConfigReference>(DestinationConfig());
        Config<CommonStateDataReference>(PedestrianStateAuthoring().CreateConfigBlob());
        Config<NpcCommonConfigReference>(NpcCommonConfig());
        Config<NavAgentConfigReference>(NavAgentConfig());
        Config<ObstacleAvoidanceSettingsReference>(ObstacleAvoidanceSettingsData());
        Config<AntistuckConfigReference>(AntistuckConfig());
        Config<BenchConfigReference>(PedestrianBenchConfigAuthoring().CreateConfigBlob());

        Template = Entities.Create(TemplateTag(), LocalTransform(), LocalToWorld());
        PedestrianEntityBakingUtils::AddPedestrianComponents(Entities, Template);
        PedestrianEntityBakingUtils::Bake(Entities, Template);
        Entities.Create(PedestrianEntityPrefabComponent{Template});
        PedestrianGlobalInitializer::CreateSystems(settings);
    }
    ~TestStreet() { engine::World::DisposeDefault(); }
    TestStreet(const TestStreet&) = delete;

    engine::World& World = engine::World::CreateDefault();
    EntityManager& Entities = World.Entities();
    Entity Template;

    // Puts a settings record in the place of the one there is.
    template <typename TReference, typename TConfig>
    void Config(const TConfig& config) {
        const TReference reference{MakeRecord(config)};
        if (Entities.HasSingle<TReference>()) Entities.EditSingle<TReference>() = reference;
        else Entities.Create(reference);
    }

    // Everybody aims at its middle.
    Entity Node(const Vec3& position, PedestrianNodeType type = PedestrianNodeType::Default) {
        const Entity node = Entities.Create(LocalTransform{position}, LocalToWorld{position}, NodeCapacityComponent(),
                                            NodeSettingsComponent{.NodeType = type, .Weight = 1, .ChanceToSpawn = 1},
                                            NodeLightSettingsComponent{.HasCrosswalk = true});
        Entities.Add<NodeConnectionDataElement>(node);
        return node;
    }
    void Lead(Entity from, Entity to) {
        const float sum = Entities.Edit<NodeSettingsComponent>(from).SumWeight +=
            Entities.Get<NodeSettingsComponent>(to).Weight;
        Entities.Buffer<NodeConnectionDataElement>(from).Add({.ConnectedEntity = to, .SumWeight = sum});
    }
    void Join(Entity one, Entity other) { Lead(one, other), Lead(other, one); }

    // They aim anywhere across the nodes, up to so many metres from the middle.
    void Widen(std::initializer_list<Entity> nodes, float width) {
        for (const Entity node : nodes) {
            auto& area = Entities.Edit<NodeSettingsComponent>(node);
            area.HasMovementRandomOffset = true;
            area.MaxPathWidth = width;
        }
    }

    // At one node, on the way to another.
    Entity Person(Entity from, Entity to) {
        const Entity person = Entities.Copy(Template);
        const Vec3 here = Position(from), there = Position(to);
        CommandBuffer commands(Entities);
        PedestrianInitUtils::Initialize(commands, person,
                                        {.Place = {here, LookRotation(Flat(there - here))},
                                         .Destination = {there, here, to, from},
                                         .Seed = 0x9E3779B9u * static_cast<uint32_t>(person.Index)},
                                        *Entities.Single<PedestrianSettingsReference>().Config);
        commands.Play();
        return person;
    }

    // It stands, and is 2 m wide and 4 m long.
    Entity Car(const Vec3& position, const Quat& rotation = Identity) {
        const Entity car = Entities.Create(LocalTransform{position, rotation}, LocalToWorld{position, rotation});
        CarComponents::Add(Entities, car, {.Bounds = {{2, 1.4f, 4}, {0, 0.7f, 0}}, .CarType = CarType::Traffic});
        return car;
    }

    void Run(float seconds) {
        RunUntil(seconds, [] { return false; });
    }
    // Gives whether it came true in time. It is asked after each frame.
    bool RunUntil(float seconds, const std::function<bool()>& condition) {
        for (int frame = 0; static_cast<float>(frame) < seconds * 60; ++frame) {
            World.Frame(1 / 60.0f);
            if (condition()) return true;
        }
        return false;
    }

    Vec3 Position(Entity entity) const { return Entities.Get<LocalTransform>(entity).Position; }
    Entity Aim(Entity person) const { return Entities.Get<DestinationComponent>(person).DestinationNode; }
    ActionState State(Entity person) const { return Entities.Get<StateComponent>(person).ActionState; }
};

}  // namespace city
