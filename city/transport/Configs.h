#pragma once

#include "city/City.h"
#include "engine/entities/RecordRef.h"

// The settings of transport, as systems read them. Those of rails are among traffic's: TrafficRailConfig.
namespace city {

struct TrafficPublicSpawnerSettings {
    float SpawnFrequency = 2;  // seconds between two new vehicles, over all lines
};
struct TrafficPublicSpawnerSettingsReference {
    RecordRef<TrafficPublicSpawnerSettings> Config;
};

}  // namespace city
