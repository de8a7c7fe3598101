/*
 * Lets a scene set the records that the pedestrians' systems read. Some components take the fields
 * of their record as they are. The others hold values of their own, such as a pair of limits or a
 * sound, and override CreateConfigBlob, which returns the finished record by value. What they
 * build is the plain data of Configs.h, where a Reference type wraps each record.
 */
#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/pedestrians/Configs.h"
#include "city/sound/SoundData.h"
#include "city/sound/SoundLevelConfig.h"
#include "engine/scene/SerializableDictionary.h"

// The settings components of the pedestrians' features. Their fields are those of the records, unless they have their own.
namespace city {

class NavAgentConfigAuthoring : public RecordConfig<NavAgentConfigReference, NavAgentConfig> {};
// This record sits in a field called SettingsReference, where the other references used here call
// theirs Config.
class PedestrianObstacleLocalAvoidanceSettingsAuthoring
    : public RecordConfig<ObstacleAvoidanceSettingsReference, ObstacleAvoidanceSettingsData> {};
class PedestrianAntistuckConfigAuthoring : public RecordConfig<AntistuckConfigReference, AntistuckConfig> {};
class NpcCommonConfigAuthoring : public RecordConfig<NpcCommonConfigReference, NpcCommonConfig> {};

// Content names a single state, and gives a set of them as its number.
std::span<const std::string_view> ChoicesOf(ActionState);

class PedestrianStateAuthoring : public RuntimeConfigUpdater<CommonStateDataReference, CommonStateData> {
public:
    // A row of the state table without its SourceState: the key in stateDictionary stands for
    // that.
    struct StateInfo {
        ActionState NextStates = ActionState::Default;
        city::StateType StateType = city::StateType::Default;
        friend bool operator==(const StateInfo&, const StateInfo&) = default;
    };
    SerializableDictionary<ActionState, StateInfo> stateDictionary;
    SerializableDictionary<ActionState, MovementState> movementStateBindingDictionary;

    PedestrianStateAuthoring();
    CommonStateData CreateConfigBlob() const override;
};

class PedestrianBenchConfigAuthoring : public RecordConfig<BenchConfigReference, BenchConfig> {
public:
    // BenchConfig has no pair, but MinIdleTime and MaxIdleTime, which are both 0 by default.
    Vec2 minMaxIdleTime{15, 20};

    BenchConfig CreateConfigBlob() const override;
};

class PedestrianScaryTriggerConfigAuthoring : public RecordConfig<ScaryTriggerConfigReference, ScaryTriggerConfig> {
public:
    Vec2 screamDelay{0, 1};
    // ScaryTriggerConfig knows its sound by number alone, and -1 there means none.
    Ref<SoundData> screamSoundData;

    ScaryTriggerConfig CreateConfigBlob() const override;
};

class PedestrianTriggerConfigAuthoring : public RecordConfig<TriggerConfigReference, TriggerConfig> {
public:
    TriggerConfig CreateConfigBlob() const override;  // with one entry for each kind of trigger
};

class PedestrianCommonSoundConfigAuthoring : public RuntimeConfigUpdater<SoundConfigReference, SoundConfig> {
public:
    Ref<SoundLevelConfigHolder> soundLevelConfigHolder;
    Ref<SoundData> soundDeath, enterTramSound, exitTramSound;

    SoundConfig CreateConfigBlob() const override;
};

}  // namespace city
