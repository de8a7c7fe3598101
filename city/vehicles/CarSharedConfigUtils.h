#pragma once

#include "city/vehicles/Configs.h"

// Both log an error for a model that the record does not know, and may be called from any thread.
namespace city::CarSharedConfigUtils {

int GetSoundID(const CarSharedConfig& config, int carIndex, int soundIndex);  // or NoSound
inline int GetSoundID(const CarSharedConfig& config, int carIndex, CarSoundType slot) {
    return GetSoundID(config, carIndex, static_cast<int>(slot));
}
BlobEngineSoundData GetEngineData(const CarSharedConfig& config, int carModel);  // or the shared one

}  // namespace city::CarSharedConfigUtils
